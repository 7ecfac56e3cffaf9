import { setTimeout as wait } from "node:timers/promises";
import { isBreak, pauses } from "./line-breaks.ts";

interface StoredObject {
  /** Signed: it holds for these headers and bytes alone. */
  url: string;
  headers: Record<string, string>;
  /** A new one for each attempt. */
  body: () => NonNullable<RequestInit["body"]>;
  timeoutMs: number;
}

/** Brings bytes to the blob store, also over a line that breaks. False when the store refuses them. */
export async function putObject(object: StoredObject): Promise<boolean> {
  for (const pause of pauses) {
    try {
      return await put(object);
    } catch (error) {
      if (!isBreak(error)) throw error;
      await wait(pause);
    }
  }
  return put(object);
}

async function put({ url, headers, body, timeoutMs }: StoredObject): Promise<boolean> {
  const request: RequestInit & { duplex: "half" } = {
    method: "PUT",
    headers,
    redirect: "error",
    signal: AbortSignal.timeout(timeoutMs),
    body: body(),
    duplex: "half",
  };
  const answer = await fetch(url, request);
  await answer.body?.cancel();
  const isThereAlready = answer.status === 412;
  return answer.ok || isThereAlready;
}

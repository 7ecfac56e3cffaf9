import { isRecord } from "@zundra/protocol/values";
import { fromHex, toBase64 } from "../bytes.ts";

interface StoredObject {
  url: string;
  blob: Blob;
  /** In hexadecimal digits. */
  sha256: string;
  signal: AbortSignal;
}

/** In milliseconds: after so many, the next attempt begins. */
const pauses = [500, 2000, 5000];

const checksumOf = (sha256: string) => toBase64(fromHex(sha256));

/** Whether the service has signed exactly what is to be sent. */
export function areUploadHeaders(
  headers: unknown,
  { sha256, size }: { sha256: string; size: number },
): boolean {
  const expected: Record<string, string> = {
    "content-length": String(size),
    "x-amz-checksum-sha256": checksumOf(sha256),
    "if-none-match": "*",
  };
  return (
    isRecord(headers) &&
    Object.keys(headers).length === Object.keys(expected).length &&
    Object.entries(expected).every(([name, value]) => headers[name] === value)
  );
}

/** Brings bytes to the blob store, also over a line that breaks. False when the store refuses them. */
export async function putObject(object: StoredObject): Promise<boolean> {
  for (const pause of pauses) {
    try {
      return await put(object);
    } catch (error) {
      object.signal.throwIfAborted();
      // A broken line is told in no other way.
      if (!(error instanceof TypeError)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
      object.signal.throwIfAborted();
    }
  }
  return put(object);
}

async function put({ url, blob, sha256, signal }: StoredObject): Promise<boolean> {
  const answer = await fetch(url, {
    method: "PUT",
    // With a type it would send a header that nobody has signed.
    body: blob.slice(0, blob.size, ""),
    headers: { "x-amz-checksum-sha256": checksumOf(sha256), "if-none-match": "*" },
    credentials: "omit",
    redirect: "error",
    signal,
  });
  await answer.body?.cancel();
  const isThereAlready = answer.status === 412;
  return answer.ok || isThereAlready;
}

import type { Fetch } from "../../network/system-fetch.ts";

/** The service was reached, and did not do what it was asked to. */
export class RefusedError extends Error {
  override name = "RefusedError";
}

/** Sends a form, or a value as JSON, to a service that deals in tokens, and gives its JSON answer. */
export async function post(
  fetch: Fetch,
  address: string,
  body: URLSearchParams | object,
): Promise<unknown> {
  const isForm = body instanceof URLSearchParams;
  const response = await fetch(address, {
    method: "POST",
    headers: { "Content-Type": isForm ? "application/x-www-form-urlencoded" : "application/json" },
    body: isForm ? body.toString() : JSON.stringify(body),
    credentials: "omit",
    redirect: "error",
    signal: AbortSignal.timeout(15_000),
  });
  const text = await response.text();
  if (!response.ok) throw new RefusedError(`The service answered with status ${response.status}.`);
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new RefusedError("The service answered with something other than JSON.", { cause });
  }
}

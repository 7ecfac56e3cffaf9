import { isLoopbackUrl } from "./loopback.ts";

export type Fetch = typeof fetch;

export type ManualRequest = Pick<RequestInit, "method" | "headers" | "credentials" | "signal">;

/** Makes one request whose redirects come back as responses. */
export type ManualFetch = (address: string, options: ManualRequest) => Promise<Response>;

/**
 * The one way from the main process to the web. Our own services on this computer are reached
 * directly, and so is what no proxy would understand; everything else goes through the shell, which
 * knows the system's proxies.
 */
export function systemFetch(direct: Fetch, shell: Fetch, manual?: ManualFetch): Fetch {
  return (input, init) => {
    const request = input instanceof Request ? input : undefined;
    const address = parse(input instanceof Request ? input.url : input);
    const isWeb = address?.protocol === "https:" || address?.protocol === "http:";
    if (!address || !isWeb || isLoopbackUrl(address)) return direct(input, init);

    const method = (init?.method ?? request?.method ?? "GET").toUpperCase();
    const redirect = init?.redirect ?? request?.redirect;
    if (!manual || redirect !== "manual" || (method !== "GET" && method !== "HEAD")) {
      return shell(input, init);
    }
    return manual(address.href, {
      method,
      headers: init?.headers ?? request?.headers,
      credentials: init?.credentials ?? request?.credentials,
      signal: init?.signal ?? request?.signal,
    });
  };
}

/**
 * A request to the web that stops at the first redirect: its response has the redirect's status and
 * the whole address that it leads to, and nothing else. Cookies go along only when asked for.
 */
export async function shellManualFetch(
  shell: Fetch,
  address: string,
  options: ManualRequest = {},
): Promise<Response> {
  const response = await shell(address, {
    method: "GET",
    ...options,
    redirect: "manual",
    credentials: options.credentials === "include" ? "include" : "omit",
  });
  const target = response.headers.get("location");
  const isRedirect = [301, 302, 303, 307, 308].includes(response.status) && target !== null;
  if (!isRedirect) return response;
  await response.body?.cancel();
  const location = new URL(target, address).href;
  const redirect = new Response(null, { status: response.status, headers: { location } });
  return Object.defineProperty(redirect, "url", { value: address });
}

function parse(address: string | URL): URL | undefined {
  return URL.canParse(String(address)) ? new URL(address) : undefined;
}

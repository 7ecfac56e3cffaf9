import type { Clock } from "@zundra/system/clock";
import { BridgeError, type WorkspaceApi } from "./context.ts";
import type { SendToWorkspace } from "./send-to-workspace.ts";

const timeoutMs = 60_000;
/** The header that tells the time has no parts of a second. */
const smallestDifferenceMs = 1500;

export interface WorkspaceApiOptions {
  /** Where the workspace service answers. */
  origin: string;
  /** A fresh one for each call. Fails once another account is signed in. */
  token: () => Promise<string>;
  stopped: AbortSignal;
  clock: Clock;
}

/** The service's time: what it gives deadlines in. */
export interface ServiceTime {
  now: () => number;
}

/** Calls the workspace service for an account, and learns from its answers what time it is there. */
export function openWorkspaceApi(options: WorkspaceApiOptions): {
  api: WorkspaceApi;
  send: SendToWorkspace;
  time: ServiceTime;
} {
  const { origin, token, stopped, clock } = options;
  let aheadMs = 0;
  const readTime = ({ headers }: Response) => {
    const difference = Date.parse(headers.get("date") ?? "") + 500 - clock.now();
    if (!Number.isNaN(difference)) {
      aheadMs = Math.abs(difference) < smallestDifferenceMs ? 0 : difference;
    }
  };
  const send: SendToWorkspace = async (path, method, json) => {
    const authorization = `Bearer ${await token()}`;
    stopped.throwIfAborted();
    const isLong = typeof json === "object";
    const response = await fetch(new URL(path, origin), {
      method,
      headers: {
        Authorization: authorization,
        ...(json !== undefined && { "Content-Type": "application/json" }),
        ...(isLong && { "Content-Length": String(json.size) }),
      },
      ...(json !== undefined && { body: isLong ? json.stream : json }),
      ...(isLong && { duplex: "half" }),
      redirect: "error",
      signal: AbortSignal.any([stopped, AbortSignal.timeout(timeoutMs)]),
    });
    readTime(response);
    if (response.ok) return response;
    throw new BridgeError(await codeOf(response));
  };
  const api: WorkspaceApi = async (path, method = "GET", body) => {
    const response = await send(path, method, body === undefined ? body : JSON.stringify(body));
    return response.json();
  };
  return { api, send, time: { now: () => clock.now() + aheadMs } };
}

async function codeOf(response: Response): Promise<string> {
  const body = (await response.json().catch(() => null)) as { error?: { code?: unknown } } | null;
  const code = body?.error?.code;
  return typeof code === "string" && /^[a-z0-9_]+$/.test(code)
    ? code
    : `workspace_http_${response.status}`;
}

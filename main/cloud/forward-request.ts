import { readAtMost } from "../network/read-at-most.ts";
import { isServiceMethod, isServiceRoute } from "./service-routes.ts";

export interface ForwardOptions {
  /** Between 30 seconds, which is usual, and 61 minutes. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** What the service answered, whether it was a yes or a no. */
export interface ServiceAnswer {
  status: number;
  data: unknown;
}

/**
 * One request to the workspace service for the account whose token it is. Fails only when it may not be asked, or
 * when nobody answered.
 */
export type ForwardWorkspaceRequest = (
  token: string,
  path: string,
  method: string,
  body?: unknown,
  idempotencyKey?: string | null,
  options?: ForwardOptions,
) => Promise<ServiceAnswer>;

const methods = ["GET", "POST", "PUT", "PATCH", "DELETE"];
const keyForm = /^[\w-]{1,192}$/;
const MiB = 1024 * 1024;
/** In bytes. */
export const longestRequest = 32 * MiB;
/** Long enough for a picture of 36 MiB as text. */
const longestAnswer = 64 * MiB;
const shortestTime = 30_000;
const longestTime = 3_660_000;

export function createForwarder(origin: string | undefined): ForwardWorkspaceRequest {
  return async (token, path, method, body, idempotencyKey, options = {}) => {
    if (!origin) throw new Error("There is no workspace service.");
    const isKey = idempotencyKey === undefined || idempotencyKey === null;
    if (
      !isServiceRoute(path) ||
      !methods.includes(method) ||
      !(isKey || keyForm.test(idempotencyKey))
    ) {
      throw new Error("Invalid workspace request.");
    }
    if (!isServiceMethod(path, method)) throw new Error("Invalid workspace method.");
    const text = body === undefined ? undefined : JSON.stringify(body);
    if (text !== undefined && (method === "GET" || Buffer.byteLength(text) > longestRequest)) {
      throw new Error("Invalid workspace body.");
    }
    const { timeoutMs = shortestTime, signal } = options;
    const limit = AbortSignal.timeout(Math.min(Math.max(timeoutMs, shortestTime), longestTime));
    const response = await fetch(origin + path, {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        ...(text !== undefined && { "Content-Type": "application/json" }),
        ...(idempotencyKey && { "Idempotency-Key": idempotencyKey }),
      },
      ...(text !== undefined && { body: text }),
      redirect: "error",
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    return { status: response.status, data: await readData(response) };
  };
}

async function readData(response: Response): Promise<unknown> {
  const isJson = response.headers.get("content-type")?.startsWith("application/json") ?? false;
  if (response.status === 204 || !(response.ok || isJson)) {
    await response.body?.cancel();
    return null;
  }
  const bytes = await readAtMost(response, longestAnswer);
  if (!bytes) throw new Error("The workspace service sent too much.");
  try {
    return JSON.parse(bytes.toString()) as unknown;
  } catch (error) {
    if (response.ok) throw error;
    return null;
  }
}

import { WorkspaceHttpError } from "./http-errors.ts";
import { readEvents } from "./read-events.ts";

/** How a page acts for one signed-in user. */
export interface SessionAccess {
  uid: string;
  online?: () => boolean | undefined;
  /** Where `online` and `offline` are heard; the page itself unless given. */
  events?: EventTarget;
  /** Through the main process, which adds the token. */
  nativeRequest?: (
    path: string,
    method: string,
    body: unknown,
    key: string | undefined,
  ) => Promise<{ status: number; data: unknown }>;
  /** Without a main process. */
  getIdToken?: () => Promise<string>;
  /** What the host names of stored files end with; that of the settings unless given. */
  blobHostSuffix?: string;
  /** Shared by all windows; those of the browser unless given. */
  locks?: Pick<LockManager, "request">;
}

const patience = 30_000;

/** Requests to the workspace service for one user, until `signal` ends them. */
export class ServiceRequests {
  readonly signal: AbortSignal;
  readonly #origin: string;
  readonly #access: SessionAccess;

  constructor(origin: string, access: SessionAccess, signal: AbortSignal) {
    this.#origin = checkOrigin(origin);
    this.#access = access;
    this.signal = signal;
  }

  get isOnline(): boolean {
    return this.#access.online?.() ?? globalThis.navigator?.onLine ?? true;
  }

  /** The answer as it came: whoever asks checks it. Nothing for 204. */
  readonly request = async (
    path: string,
    method = "GET",
    body?: unknown,
    key?: string,
  ): Promise<unknown> => {
    this.#check(path);
    const { nativeRequest } = this.#access;
    if (!nativeRequest) return this.#fetchAnswer(path, method, body, key);
    const { status, data } = await nativeRequest(path, method, body, key);
    this.signal.throwIfAborted();
    if (status < 200 || status > 299) throw new WorkspaceHttpError(status, data);
    return data;
  };

  /** Events arrive as they come only without a main process; the answer is the last record. */
  readonly streamRequest = async (
    path: string,
    body: unknown,
    signal: AbortSignal,
    onEvent: (event: Record<string, unknown>) => void,
  ): Promise<unknown> => {
    if (!this.#access.getIdToken) return this.request(path, "POST", body);
    this.#check(path);
    const answer = await this.#fetch(path, {
      method: "POST",
      body,
      headers: { Accept: "text/event-stream" },
      signal: AbortSignal.any([signal, this.signal]),
    });
    const isStream = answer.headers.get("content-type")?.includes("text/event-stream");
    if (!isStream || !answer.body) return answer.json();
    let last: Record<string, unknown> = { text: "" };
    for await (const event of readEvents(answer.body)) {
      if (event.type === "done") last = event;
      else onEvent(event);
    }
    return last;
  };

  /** Nothing but the service's own routes gets the user's token. */
  #check(path: string): void {
    const isOwn =
      path.startsWith("/v1/") &&
      URL.canParse(path, this.#origin) &&
      new URL(path, this.#origin).origin === this.#origin;
    if (!isOwn) throw new Error("Invalid workspace route");
    this.signal.throwIfAborted();
  }

  async #fetchAnswer(path: string, method: string, body: unknown, key?: string): Promise<unknown> {
    const timeout = new AbortController();
    const timer = setTimeout(
      () => timeout.abort(new DOMException("Workspace request timed out", "TimeoutError")),
      patience,
    );
    try {
      const answer = await this.#fetch(path, {
        method,
        body,
        headers: key === undefined ? {} : { "Idempotency-Key": key },
        signal: AbortSignal.any([timeout.signal, this.signal]),
      });
      return answer.status === 204 ? undefined : await answer.json();
    } finally {
      clearTimeout(timer);
    }
  }

  async #fetch(path: string, { method, body, headers, signal }: DirectRequest): Promise<Response> {
    const { getIdToken } = this.#access;
    if (!getIdToken) throw new Error("Workspace authentication is unavailable");
    const token = await getIdToken();
    const hasBody = body !== undefined;
    const answer = await fetch(this.#origin + path, {
      method,
      credentials: "omit",
      redirect: "error",
      cache: "no-store",
      signal,
      headers: {
        Authorization: `Bearer ${token}`,
        ...(hasBody && { "Content-Type": "application/json" }),
        ...headers,
      },
      ...(hasBody && { body: JSON.stringify(body) }),
    });
    if (answer.ok) return answer;
    throw new WorkspaceHttpError(answer.status, await errorOf(answer));
  }
}

interface DirectRequest {
  method: string;
  body: unknown;
  headers: Record<string, string>;
  signal: AbortSignal;
}

async function errorOf(answer: Response): Promise<unknown> {
  if (answer.headers.get("content-type")?.includes("application/json")) {
    return answer.json().catch(() => null);
  }
  await answer.body?.cancel();
  return null;
}

const loopbackHosts = new Set(["localhost", "127.0.0.1", "[::1]"]);

/** An origin that a user's token may go to. */
function checkOrigin(origin: string): string {
  const {
    protocol,
    hostname,
    origin: parsed,
  } = URL.canParse(origin) ? new URL(origin) : { protocol: "", hostname: "", origin: "" };
  const isSafe = protocol === "https:" || (protocol === "http:" && loopbackHosts.has(hostname));
  if (!isSafe || parsed !== origin) throw new Error("Invalid workspace origin");
  return origin;
}

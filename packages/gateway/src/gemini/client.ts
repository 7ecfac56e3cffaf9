import { setTimeout as delay } from "node:timers/promises";
import { settings } from "@zundra/protocol/settings";
import { isCancellation } from "@zundra/system/limits";
import { fetchPatiently } from "../long-requests.ts";
import { InteractionsError, isOffline, readFailure, unreachable } from "./failure.ts";

/** Who asks, and where. Asked at every request, so that a new key counts at once. */
export interface GeminiAccess {
  apiKey: () => string;
  /** Gives a key that has taken the place of one that was refused. */
  refreshKey?: (() => Promise<unknown> | undefined) | undefined;
  /** With or without the API's version at its end; the public Gemini API where there is none. */
  baseUrl?: (() => string | undefined) | undefined;
  fetchImpl?: typeof fetch | undefined;
  /** How long a limit may last to be waited for, in milliseconds. */
  patienceMs?: number | undefined;
  /** Hears when the network has gone and when it is back. Where it is given, requests wait for that for some minutes. */
  onNetwork?: ((isThere: boolean) => void) | undefined;
}

/** Less than ten minutes, after which Claude Code would ask again. */
const offlinePatienceMs = 8 * 60_000;
const askAgainMs = 2_000;

export interface GeminiRequest {
  method?: "GET" | "POST" | "DELETE";
  body?: string | Uint8Array<ArrayBuffer>;
  headers?: Record<string, string>;
  signal?: AbortSignal | undefined;
  /** "v1beta" unless the base address says otherwise. */
  version?: string | undefined;
  /** Uploads begin at a root of their own. */
  isUpload?: boolean;
}

/** Speaks to the Gemini API. Settles with an answer that the API gave gladly, or fails. */
export class GeminiClient {
  readonly #access: GeminiAccess;

  constructor(access: GeminiAccess) {
    this.#access = access;
  }

  /**
   * Asks below the API's root, such as "models/gemini-4-neon:generateContent". A refused key is
   * renewed once, and a limit that ends soon is waited for.
   */
  async ask(path: string, request: GeminiRequest): Promise<Response> {
    const address = `${this.#root(request)}/${path}`;
    let key = this.#access.apiKey();
    let { patienceMs = 30_000 } = this.#access;
    for (let isRenewed = false; ;) {
      const response = await this.#reach(address, request, key);
      if (response.ok) return response;
      const failure = await readFailure(response, key);
      const { retryAfterMs = Infinity } = failure;
      const renewed = failure.status === 401 && !isRenewed ? await this.#renew(key) : undefined;
      if (renewed) {
        key = renewed;
        isRenewed = true;
      } else if (failure.status === 429 && retryAfterMs <= patienceMs) {
        patienceMs -= Math.max(retryAfterMs, 1_000);
        await delay(retryAfterMs, undefined, request.signal && { signal: request.signal });
      } else {
        throw failure;
      }
    }
  }

  /** The same as `send`, but as long as the network is away it asks again. */
  async #reach(address: string, request: GeminiRequest, key: string): Promise<Response> {
    const { onNetwork } = this.#access;
    const end = performance.now() + offlinePatienceMs;
    let isAway = false;
    try {
      for (;;) {
        try {
          return await this.send(address, request, key);
        } catch (error) {
          if (!onNetwork || !isOffline(error) || performance.now() > end) throw error;
        }
        if (!isAway) onNetwork(false);
        isAway = true;
        await delay(askAgainMs, undefined, request.signal && { signal: request.signal });
      }
    } finally {
      if (isAway) onNetwork?.(true);
    }
  }

  /** One request, whatever its answer is, at any address. */
  async send(address: string, request: GeminiRequest, key?: string): Promise<Response> {
    const { method = "POST", body, headers, signal } = request;
    const ask = this.#access.fetchImpl ?? fetchPatiently;
    try {
      return await ask(address, {
        method,
        redirect: "error",
        headers: {
          ...(key && { "x-goog-api-key": key }),
          ...(body !== undefined && { "content-type": "application/json" }),
          ...headers,
        },
        ...(body !== undefined && { body }),
        ...(signal && { signal }),
      });
    } catch (error) {
      if (signal?.aborted || isCancellation(error)) throw error;
      throw new InteractionsError(
        503,
        "The Gemini API could not be reached.",
        { code: unreachable },
        { cause: error },
      );
    }
  }

  /** The address below which everything lies, the version included. */
  #root({ version, isUpload }: GeminiRequest): string {
    const base = (this.#access.baseUrl?.() || settings.google.apiOrigin).replace(/\/+$/, "");
    const named = /\/(v1(?:beta|alpha)?)$/.exec(base);
    const origin = named ? base.slice(0, named.index) : base;
    return `${origin}${isUpload ? "/upload" : ""}/${version ?? named?.[1] ?? "v1beta"}`;
  }

  async #renew(refused: string): Promise<string | undefined> {
    const renewed = await this.#access.refreshKey?.();
    const key = typeof renewed === "string" ? renewed : this.#access.apiKey();
    return key && key !== refused ? key : undefined;
  }
}

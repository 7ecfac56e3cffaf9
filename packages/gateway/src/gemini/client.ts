import { setTimeout as delay } from "node:timers/promises";
import { settings } from "@zundra/protocol/settings";
import { isCancellation } from "@zundra/system/limits";
import { fetchPatiently } from "../long-requests.ts";
import { type NetworkPatience, throughLostNetwork } from "../lost-network.ts";
import { InteractionsError, readFailure, unreachable } from "./failure.ts";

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
  onNetwork?: NetworkPatience["onNetwork"];
}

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
    const { onNetwork } = this.#access;
    const { signal } = request;
    for (let isRenewed = false; ;) {
      const send = () => this.send(address, request, key);
      const response = await throughLostNetwork(send, { onNetwork, signal });
      if (response.ok) return response;
      const failure = await readFailure(response, key);
      const { retryAfterMs = Infinity } = failure;
      const renewed = failure.status === 401 && !isRenewed ? await this.#renew(key) : undefined;
      if (renewed) {
        key = renewed;
        isRenewed = true;
      } else if (failure.status === 429 && retryAfterMs <= patienceMs) {
        patienceMs -= Math.max(retryAfterMs, 1_000);
        await delay(retryAfterMs, undefined, signal && { signal });
      } else {
        throw failure;
      }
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

import { join } from "node:path";
import { readChatGPTAuth } from "@zundra/gateway/codex-config";
import { isGeminiModelRef } from "@zundra/protocol/models";
import type { AgentModel } from "@zundra/protocol/records/agents";
import { type Clock, systemClock } from "@zundra/system/clock";
import type { AppServerMessage } from "./app-server-connection.ts";
import type { CodexEngine } from "./engine.ts";

/** How long a list of models is believed. */
const freshMs = 300_000;

export interface CodexAccountOptions {
  /** The one on the user's own account. */
  engine: CodexEngine;
  /** The account may be another. After a sign-in that was begun here, also whether it succeeded. */
  onChange: (result?: "succeeded" | "failed") => void;
  clock?: Clock | undefined;
}

/** The user's own account with the maker of Codex, as the tool knows it. */
export class CodexAccount {
  readonly #options: CodexAccountOptions;
  readonly #clock: Clock;
  #models: { list: readonly AgentModel[]; readAt: number } | undefined;
  /** Missing while nobody has asked the tool. */
  #isSignedIn: boolean | undefined;
  /** The sign-in that is under way. */
  #loginId: string | undefined;

  constructor(options: CodexAccountOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    const { rpc } = options.engine;
    rpc.on("message", (message) => this.#hear(message));
    rpc.on("stopped", () => {
      if (this.#loginId !== undefined) this.#end("failed");
    });
  }

  /** As far as it is known; starts nothing. */
  get isSignedIn(): boolean {
    return this.#isSignedIn ?? this.#hasSignIn;
  }

  /** Asks a running tool. Another would only read the same file, and takes seconds to start. */
  async status(): Promise<boolean> {
    if (!this.#options.engine.rpc.running) return this.isSignedIn;
    this.#isSignedIn = await this.#askTool().catch(() => undefined);
    return this.isSignedIn;
  }

  /** What the account may use; nothing when nobody is signed in. */
  async models(refresh = false): Promise<readonly AgentModel[]> {
    const { engine } = this.#options;
    const known = this.#models;
    const isFresh = known && this.#clock.now() - known.readAt < freshMs;
    if (isFresh && !refresh && !engine.rpc.hasBinaryChanged()) return known.list;
    this.#isSignedIn = await this.#askTool();
    const list = this.#isSignedIn ? await this.#readModels() : [];
    this.#models = list.length > 0 ? { list, readAt: this.#clock.now() } : undefined;
    return list;
  }

  /** Gives the address at which the user signs in. */
  async connect(): Promise<{ authUrl: string }> {
    const { engine } = this.#options;
    this.#models = undefined;
    await engine.start();
    const { loginId, authUrl } = (await engine.request("account/login/start", {
      type: "chatgpt",
    })) as { loginId: string; authUrl: string };
    this.#loginId = loginId;
    return { authUrl };
  }

  async cancelConnection(): Promise<void> {
    const { engine } = this.#options;
    const loginId = this.#loginId;
    this.#loginId = undefined;
    if (loginId === undefined || !engine.rpc.running) return;
    await engine.request("account/login/cancel", { loginId });
  }

  get #hasSignIn(): boolean {
    return readChatGPTAuth(join(this.#options.engine.home, "auth.json"));
  }

  async #askTool(): Promise<boolean> {
    const { engine } = this.#options;
    await engine.start();
    const answer = await engine.request("account/read", { refreshToken: false });
    return Boolean((answer as { account?: unknown }).account);
  }

  async #readModels(): Promise<AgentModel[]> {
    const { engine } = this.#options;
    const { data } = (await engine.request("model/list", { includeHidden: false })) as {
      data: AgentModel[];
    };
    return data.filter(({ id, model }) => !isGeminiModelRef(id ?? model));
  }

  #hear({ method, params = {} }: AppServerMessage): void {
    if (method !== "account/login/completed" && method !== "account/updated") return;
    const isOurs =
      method === "account/login/completed" &&
      this.#loginId !== undefined &&
      params.loginId === this.#loginId;
    this.#models = undefined;
    this.#isSignedIn = params.success === true ? true : undefined;
    if (isOurs) this.#end(params.success === true ? "succeeded" : "failed");
    else this.#options.onChange();
  }

  #end(result: "succeeded" | "failed"): void {
    this.#loginId = undefined;
    this.#models = undefined;
    if (result === "failed") this.#isSignedIn = undefined;
    this.#options.onChange(result);
  }
}

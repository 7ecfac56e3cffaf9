import { InteractionsError } from "@zundra/gateway/interactions";
import { CancelledError, withLimits } from "@zundra/system/limits";
import { privateRuntimeDirectory } from "@zundra/system/private-folders";
import type {
  EngineGoogleAccount,
  EngineRuntimeOptions,
  HelperMode,
} from "../engine/engine-options.ts";
import { EngineRuntime } from "../engine/engine-runtime.ts";
import type { EngineHost, EngineProgram } from "../engine/host.ts";
import { supportsZundraSubscription } from "../engine/versions.ts";
import type { ZundraGoogleAccount } from "../google/account/google-account.ts";

export interface SubscriptionOptions {
  account: EngineGoogleAccount & Pick<ZundraGoogleAccount, "root" | "identity" | "inspect">;
  engine: Pick<EngineHost, "resolve" | "probe">;
  engineEnv?: (() => Promise<Record<string, string>>) | undefined;
}

/** What one piece of work on the subscription runs with. */
export interface SubscriptionPlace {
  accountId: string;
  program: EngineProgram;
  /** Below it the engine's private homes lie. */
  home: string;
}

/** Finds out whether the user's Google account can pay, and makes engines that work on nothing else. */
export class SubscriptionAccess {
  readonly #options: SubscriptionOptions;

  constructor(options: SubscriptionOptions) {
    this.#options = options;
  }

  /** Fails with a sentence for the user where there is no account or no engine. */
  async prepare(signal: AbortSignal, expectedAccountId?: string): Promise<SubscriptionPlace> {
    const accountId = await this.#accountId(signal);
    if (expectedAccountId !== undefined && expectedAccountId !== accountId) {
      throw new CancelledError("The Google account changed.");
    }
    const program = await this.#options.engine.resolve();
    signal.throwIfAborted();
    if (!program || !supportsZundraSubscription(program.version)) {
      throw new InteractionsError(503, "The verified Zundra subscription runtime is unavailable.");
    }
    const home = privateRuntimeDirectory(this.#options.account.root, ["runtime", "zundra"]);
    return { accountId, program, home };
  }

  /** For one turn alone. Without `helper` the engine has all its tools, and asks as in a chat. */
  engine({ program, home }: Pick<SubscriptionPlace, "program" | "home">, helper?: HelperMode) {
    const { account, engine, engineEnv } = this.#options;
    return subscriptionEngine({ home, program, account, probe: engine.probe, engineEnv, helper });
  }

  async #accountId(signal: AbortSignal): Promise<string> {
    const { account } = this.#options;
    signal.throwIfAborted();
    const known = account.identity();
    if (known !== undefined) return known;
    // It may wait for a sign-in, which takes as long as the user does.
    const { connected } = await withLimits({ signal }, () => account.inspect());
    const accountId = connected ? account.identity() : undefined;
    if (accountId === undefined) {
      const message = "Connect a Google AI subscription in Settings to use this tool.";
      throw new InteractionsError(401, message);
    }
    return accountId;
  }
}

interface SubscriptionEngineOptions extends Pick<
  EngineRuntimeOptions,
  "home" | "probe" | "engineEnv" | "helper"
> {
  program: EngineProgram;
  account: EngineGoogleAccount;
}

/** An engine that has no key: a Google account pays for all that it does. */
export function subscriptionEngine({ program, account, ...options }: SubscriptionEngineOptions) {
  return new EngineRuntime({
    ...options,
    resolve: () => Promise.resolve(program),
    startInference: () => Promise.reject(new Error("A Google account pays for this, not a key.")),
    getCapabilities: () => ({ googleSearch: true, urlContext: true, imageGeneration: true }),
    hasMediaKey: () => false,
    googleAccount: account,
  });
}

import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { UserError } from "@zundra/protocol/user-error";
import { settlesWithin } from "@zundra/system/limits";
import { type AgentChoice, isZundraChat } from "../contracts/chat-routing.ts";
import type { EngineSubscription } from "../engine/engine-options.ts";
import { supportsZundraSubscription } from "../engine/versions.ts";
import type { ZundraGoogleAccount } from "../google/account/google-account.ts";
import { bridgeProgram } from "../tools/service/bridge-program.ts";
import { helperModel } from "./helper-turn.ts";
import { ZundraSubscriptionInference } from "./inference/subscription-inference.ts";
import type { SubscriptionOptions } from "./subscription-access.ts";
import { ZundraSubscriptionToolClient } from "./tool-client.ts";

export interface UsedSubscription extends SubscriptionOptions {
  account: ZundraGoogleAccount;
  /** The user wants the plan to pay before a key or credits do. */
  isPreferred: () => boolean;
  bridge?: { command: string; args: string[] } | undefined;
}

/** An engine that gets through to Google knows within a second or two. */
const patienceMs = 5_000;

const accountKey = "zundra-acp-google-";
const boundAccount = new RegExp(`^${accountKey}([a-f0-9]{24})$`);

/** The turn that the chat's agent works on just now. */
export const runningTurn = (chat: ChatRecord) =>
  isChatActive(chat) ? chat.turns.at(-1) : undefined;

/** Decides when the user's Google AI plan pays, and makes what works on it. */
export class Subscription implements EngineSubscription {
  readonly client: ZundraSubscriptionToolClient;
  readonly account: ZundraGoogleAccount;
  readonly #options: UsedSubscription;

  constructor(options: UsedSubscription) {
    this.#options = options;
    this.account = options.account;
    this.client = new ZundraSubscriptionToolClient(options);
  }

  /** The account is connected, as far as that is known. */
  get isConnected(): boolean {
    return this.#options.account.identity() !== undefined;
  }

  get isPreferred(): boolean {
    return this.#options.isPreferred();
  }

  /** What other agents than our own can think with on the plan. */
  async modelsForOthers(): Promise<string[]> {
    if (!this.isConnected) return [];
    const program = await this.#options.engine.resolve().catch(() => undefined);
    return program && supportsZundraSubscription(program.version) ? [helperModel] : [];
  }

  /** Looks whether the account is still good, for whoever has no other way to pay. */
  async refresh(): Promise<void> {
    await this.#findAccount();
  }

  /** Who pays for the turn that runs in the chat, or for all we know for the next one of our own agent. */
  paidBy(chat: ChatRecord): GoogleBilling | undefined {
    const running = runningTurn(chat);
    if (running) return running.billingSource;
    const canPay = this.isPreferred && this.#options.account.mayBeConnected;
    return canPay ? "google-subscription" : undefined;
  }

  /** The account that pays for a turn of our own agent which begins now; nothing where a key pays. */
  async accountForTurn(): Promise<string | undefined> {
    return this.isPreferred ? this.#findAccount() : undefined;
  }

  /** The account for an answer beside the chat. An agent with a key of its own never uses it. */
  async accountBeside(
    chat: ChatRecord,
    choice: AgentChoice,
    hasKey: boolean,
  ): Promise<string | undefined> {
    if (!isZundraChat(choice, true)) return hasKey ? undefined : this.#findAccount();
    const running = runningTurn(chat);
    if (!running) return this.accountForTurn();
    if (running.billingSource !== "google-subscription") return undefined;
    const bound = boundAccount.exec(running.runtimeSessionKey ?? "")?.[1];
    const accountId = bound ?? (await this.#findAccount());
    if (accountId === undefined) throw new UserError("error.keyToSend");
    return accountId;
  }

  /** The account for what the program itself asks; nothing where the key pays. */
  async accountForRequest(hasKey: boolean): Promise<string | undefined> {
    return hasKey && !this.isPreferred ? undefined : this.#findAccount();
  }

  /** Each account has conversations of its own. */
  sessionKey(accountId: string): string {
    return `${accountKey}${accountId}`;
  }

  /** For one turn of another agent, which belongs to the owner of the private folder. */
  createInference(root: string): ZundraSubscriptionInference {
    const { account, engine, engineEnv, bridge = bridgeProgram() } = this.#options;
    return new ZundraSubscriptionInference({ root, account, engine, engineEnv, bridge });
  }

  /** The account that can pay now. Where that isn't found out soon, the last answer counts. */
  async #findAccount(): Promise<string | undefined> {
    const { account } = this.#options;
    await settlesWithin(account.inspect(), patienceMs).catch(() => false);
    return account.identity();
  }
}

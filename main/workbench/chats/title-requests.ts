import type { Interaction, InteractionRequest } from "@zundra/gateway/interactions";
import {
  CONVERSATION_TITLE_MODEL,
  conversationTitleInput,
  conversationTitleRequest,
  parseConversationTitle,
} from "@zundra/protocol/conversation-title";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { withLimits } from "@zundra/system/limits";
import { interactionText } from "../google/interaction-text.ts";
import { interactionsClient } from "../google/interactions-client.ts";
import type { InferenceGate } from "../inference-gate.ts";
import type { Subscription } from "../subscription/subscription.ts";
import type { PayingOptions } from "../contracts/paying-options.ts";

export interface TitleRequest {
  prompt: string;
  /** How much of the prompt is sent, in characters. */
  length: number;
  /** The user's AI plan takes longer, since a whole turn stands behind it. */
  timeoutMs: { key: number; subscription: number };
  chatId?: string;
  signal?: AbortSignal;
}

export interface TitleAnswer {
  title?: string | undefined;
  /** A model was asked. */
  submitted: boolean;
  billing: GoogleBilling;
  usedModel: string;
  usage?: unknown;
  status: "completed" | "interrupted" | "failed";
}

interface RunningRequest {
  chatId: string | undefined;
  isOnSubscription: boolean;
}

/** Asks Google for the titles of conversations, whoever answers in them. */
export class TitleRequests {
  readonly #paying: PayingOptions;
  readonly #gate: InferenceGate;
  readonly #subscription: Subscription | undefined;
  readonly #running = new Map<AbortController, RunningRequest>();

  constructor(paying: PayingOptions, gate: InferenceGate, subscription?: Subscription) {
    this.#paying = paying;
    this.#gate = gate;
    this.#subscription = subscription;
  }

  /** Never fails: without an answer there is no title. */
  async ask({ prompt, length, timeoutMs, chatId, signal }: TitleRequest): Promise<TitleAnswer> {
    const { getKey, getMediaKey = getKey, getApiBillingSource } = this.#paying;
    const billing = getApiBillingSource?.() ?? "google-api";
    const answer: TitleAnswer = {
      submitted: false,
      billing,
      usedModel: CONVERSATION_TITLE_MODEL,
      status: "failed",
    };
    const text = conversationTitleInput(prompt, length);
    const key = getMediaKey();
    if (!text || !this.#gate.isOpen || signal?.aborted) return answer;

    const controller = new AbortController();
    const cancel = () => controller.abort();
    signal?.addEventListener("abort", cancel, { once: true });
    const running: RunningRequest = { chatId, isOnSubscription: false };
    this.#running.set(controller, running);
    try {
      const accountId = await this.#subscription?.accountForRequest(Boolean(key));
      if ((!accountId && !key) || !this.#gate.isOpen || controller.signal.aborted) return answer;
      running.isOnSubscription = accountId !== undefined;
      if (running.isOnSubscription) answer.billing = "google-subscription";
      answer.submitted = true;
      const request = conversationTitleRequest(text);
      const limit = accountId ? timeoutMs.subscription : timeoutMs.key;
      const response = await withLimits(
        { signal: controller.signal, timeoutMs: limit },
        (limited) =>
          accountId
            ? this.#askSubscription(request, accountId, answer, limited)
            : interactionsClient(this.#paying, key ?? "").create(request, limited),
      );
      answer.usage ??= response.usage ?? response.usageMetadata;
      if (response.model) answer.usedModel = response.model;
      if (response.status === "failed") return answer;
      answer.status = "completed";
      answer.title = parseConversationTitle(interactionText(response), prompt);
    } catch {
      if (controller.signal.aborted) answer.status = "interrupted";
    } finally {
      this.#running.delete(controller);
      signal?.removeEventListener("abort", cancel);
    }
    return answer;
  }

  /** Gives up the requests for one chat, or all. */
  abort(chatId?: string): void {
    for (const [controller, request] of this.#running) {
      if (chatId === undefined || request.chatId === chatId) controller.abort();
    }
  }

  /** Gives up those for which the user's AI plan pays, for one chat or all. */
  abortSubscription(chatId?: string): void {
    for (const [controller, request] of this.#running) {
      const isMeant = chatId === undefined || request.chatId === chatId;
      if (request.isOnSubscription && isMeant) controller.abort();
    }
  }

  async #askSubscription(
    request: InteractionRequest,
    expectedAccountId: string,
    answer: TitleAnswer,
    signal: AbortSignal,
  ): Promise<Interaction> {
    const onUsage = (usage: unknown) => void (answer.usage = usage);
    const guard = { expectedAccountId, requireCompleted: true };
    return this.#subscription!.client.create(request, signal, onUsage, guard);
  }
}

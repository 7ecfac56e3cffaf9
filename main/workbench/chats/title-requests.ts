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
import type { PayingOptions } from "../workbench-options.ts";

export interface TitleRequest {
  prompt: string;
  /** How much of the prompt is sent, in characters. */
  length: number;
  timeoutMs: number;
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

/** Asks Google for the titles of conversations, whoever answers in them. */
export class TitleRequests {
  readonly #paying: PayingOptions;
  readonly #gate: InferenceGate;
  readonly #running = new Map<AbortController, string | undefined>();

  constructor(paying: PayingOptions, gate: InferenceGate) {
    this.#paying = paying;
    this.#gate = gate;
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
    if (!text || !key || !this.#gate.isOpen || signal?.aborted) return answer;

    const controller = new AbortController();
    const cancel = () => controller.abort();
    signal?.addEventListener("abort", cancel, { once: true });
    this.#running.set(controller, chatId);
    try {
      answer.submitted = true;
      const response = await withLimits({ signal: controller.signal, timeoutMs }, (limited) =>
        interactionsClient(this.#paying, key).create(conversationTitleRequest(text), limited),
      );
      answer.usage = response.usage ?? response.usageMetadata;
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
    for (const [controller, owner] of this.#running) {
      if (chatId === undefined || owner === chatId) controller.abort();
    }
  }
}

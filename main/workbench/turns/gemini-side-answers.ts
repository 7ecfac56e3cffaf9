import { clampThinkingLevel, resolveZundraAutoRoute } from "@zundra/gateway/model-routing";
import { defaultModelId, isAutomaticModel, resolveGeminiModel } from "@zundra/protocol/models";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { interactionsClient } from "../google/interactions-client.ts";
import type { PayingOptions } from "../contracts/paying-options.ts";

export interface GeminiSideQuestion {
  system: string;
  prompt: string;
  signal: AbortSignal;
  onText: (delta: string) => void;
  onThought: (delta: string) => void;
}

/** Has side questions answered by Gemini, on the key. */
export class GeminiSideAnswers {
  readonly #paying: PayingOptions;

  constructor(paying: PayingOptions) {
    this.#paying = paying;
  }

  /** The model that will answer, and the function that asks it; that one gives the usage. */
  prepare({ model = defaultModelId, effort = "medium" }: Partial<ChatRecord>, question: string) {
    const isAutomatic = isAutomaticModel(model) || effort === "auto";
    const facts = { requestedModel: model, requestedEffort: effort, promptText: question };
    const route = isAutomatic ? resolveZundraAutoRoute(facts) : undefined;
    const chosen = resolveGeminiModel(route?.modelId ?? model);
    const level = effort === "none" ? "minimal" : effort;
    const thinkingLevel =
      route?.thinkingLevel ?? clampThinkingLevel(level, chosen?.thinkingLevels ?? ["medium"]);
    const ask = (asked: GeminiSideQuestion) =>
      this.#ask(route?.geminiModel ?? chosen?.geminiModel ?? model, thinkingLevel, asked);
    return { model: route?.modelId ?? model, ask };
  }

  async #ask(model: string, thinkingLevel: string, asked: GeminiSideQuestion): Promise<unknown> {
    const { system, prompt, signal, onText, onThought } = asked;
    let usage: unknown;
    const request = {
      model,
      store: false,
      system_instruction: system,
      input: prompt,
      generation_config: { thinking_level: thinkingLevel, thinking_summaries: "auto" },
    };
    const client = interactionsClient(this.#paying, this.#paying.getKey() ?? "");
    for await (const event of client.stream(request, signal)) {
      usage = event.interaction?.usage ?? usage;
      const { event_type: type, delta } = event;
      if (type !== "step.delta" && type !== "content.delta") continue;
      if (delta?.type === "text") onText(delta.text ?? "");
      if (delta?.type === "thought_summary" || delta?.type === "thought") {
        onThought(delta.content?.text ?? delta.text ?? "");
      }
    }
    return usage;
  }
}

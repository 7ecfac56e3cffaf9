import { defaultModelId } from "@zundra/protocol/models";
import type { BillingSource } from "@zundra/protocol/schemas";
import { type AgentChoice, isNativeAgent } from "../contracts/chat-routing.ts";
import { interactionText } from "../google/interaction-text.ts";
import { interactionsClient } from "../google/interactions-client.ts";
import type { InferenceGate } from "../inference-gate.ts";
import { inProbeFolder } from "../provisioning/probe-folder.ts";
import { type DraftInput, NoAccountError } from "../contracts/runtime-contract.ts";
import type { Subscription } from "../subscription/subscription.ts";
import type { AgentRoom } from "../turns/turn-neighbours.ts";
import type { PayingOptions } from "../contracts/paying-options.ts";

export interface ScheduleModelsOptions {
  agents: Pick<AgentRoom, "runtimeFor">;
  paying: PayingOptions;
  gate: InferenceGate;
  subscription?: Subscription | undefined;
}

type Written = Pick<DraftInput, "system" | "schema" | "data">;

/** One question to a model. What it tells besides its answer is known as soon as it happens. */
export interface AskedModel {
  model: string;
  /** Missing as long as nobody was asked. */
  billing?: BillingSource;
  usage?: unknown;
  answer: (signal: AbortSignal) => Promise<string>;
}

/** Asks the model of a chat on the user's own account, or else Gemini on the key, for one JSON answer. */
export class ScheduleModels {
  readonly #options: ScheduleModelsOptions;

  constructor(options: ScheduleModelsOptions) {
    this.#options = options;
  }

  begin(choice: AgentChoice, written: Written): AskedModel {
    const isNative = isNativeAgent(choice);
    const asked: AskedModel = {
      model: (isNative && choice.model) || defaultModelId,
      answer: (signal) =>
        isNative
          ? this.#askAgent(choice, written, signal, asked)
          : this.#askGemini(written, signal, asked),
    };
    return asked;
  }

  async #askAgent(
    choice: AgentChoice,
    written: Written,
    signal: AbortSignal,
    asked: AskedModel,
  ): Promise<string> {
    const runtime = this.#options.agents.runtimeFor(choice);
    if (!runtime.draft) throw new NoAccountError("This agent writes no drafts.");
    const onAsked = (billing: BillingSource) => void (asked.billing = billing);
    const answer = await inProbeFolder("zundra-schedule-prompt-", (cwd) =>
      runtime.draft!({ ...written, cwd, model: asked.model }, signal, onAsked),
    );
    asked.usage = answer.usage;
    return answer.text;
  }

  async #askGemini(
    { system, schema, data }: Written,
    signal: AbortSignal,
    asked: AskedModel,
  ): Promise<string> {
    const { paying, gate, subscription } = this.#options;
    const key = paying.getMediaKey?.() ?? paying.getKey();
    const expectedAccountId = await subscription?.accountForRequest(Boolean(key));
    if (!expectedAccountId && !key) throw new NoAccountError("There is no key for Gemini.");
    signal.throwIfAborted();
    gate.assertInferenceAvailable();
    const ofKey = paying.getApiBillingSource?.() ?? "google-api";
    asked.billing = expectedAccountId ? "google-subscription" : ofKey;
    const request = {
      model: asked.model,
      store: false,
      system_instruction: system,
      input: data,
      response_format: [{ type: "text", mime_type: "application/json", schema }],
      generation_config: {
        thinking_level: "low",
        thinking_summaries: "none",
        max_output_tokens: 2048,
      },
    };
    const onUsage = (usage: unknown) => void (asked.usage = usage);
    const guard = { expectedAccountId, requireCompleted: true };
    const result =
      subscription && expectedAccountId
        ? await subscription.client.create(request, signal, onUsage, guard)
        : await interactionsClient(paying, key ?? "").create(request, signal);
    asked.usage ??= result.usage ?? result.usageMetadata;
    if (result.status && result.status !== "completed") {
      throw new Error("The instruction draft did not complete.");
    }
    return interactionText(result);
  }
}

import {
  clampThinkingLevel,
  isErrorLikeResult,
  resolveZundraAutoRoute,
  taskTextChars,
} from "@zundra/gateway/model-routing";
import type { RuntimeTurnInput } from "../../contracts/runtime-contract.ts";
import type { EngineSession } from "../session/engine-session.ts";
import type { ToolCall } from "./tool-call.ts";

interface FinishedCall {
  call: ToolCall;
  hasFailed: boolean;
}

const levels: ReadonlySet<string> = new Set(["minimal", "low", "medium", "high", "xhigh"]);
const longestChangeMs = 3500;

/**
 * Lets the model think harder or less hard from one step to the next, by how the tools fare. Only where a Google
 * account pays: else whoever stands between the engine and its models does it.
 */
export class AdaptiveThinking {
  readonly #session: EngineSession;
  readonly #input: RuntimeTurnInput;
  readonly #calls = new Map<string, FinishedCall>();

  constructor(session: EngineSession, input: RuntimeTurnInput) {
    this.#session = session;
    this.#input = input;
  }

  get #isOn(): boolean {
    return !this.#session.inference && this.#input.effort === "auto";
  }

  /** A call of the chat's own agent has ended. */
  finished(call: ToolCall, hasFailed: boolean): void {
    if (!this.#isOn) return;
    const known = this.#calls.get(call.toolCallId);
    this.#calls.set(call.toolCallId, { call, hasFailed: hasFailed || known?.hasFailed === true });
  }

  /** Before the model's next step. Fails when the engine doesn't take the level in time. */
  async adapt(signal: AbortSignal): Promise<void> {
    const { options, id } = this.#session;
    if (!this.#isOn || this.#calls.size === 0) return;
    const offered = options.values("thought_level").filter((level) => levels.has(level));
    const model = options.current("model");
    if (offered.length === 0 || typeof model !== "string") return;
    const { prompt, routingPrompt, executionMode, workflowKind } = this.#input;
    const finished = [...this.#calls.values()];
    const promptText = routingPrompt || prompt;
    const lastGood = finished.findLastIndex((entry) => !isFailure(entry));
    const route = resolveZundraAutoRoute({
      requestedModel: model,
      requestedEffort: "auto",
      availableModels: [model],
      promptText,
      conversationChars: finished.reduce(
        (sum, { call }) => sum + taskTextChars(call.rawOutput),
        promptText.length,
      ),
      toolCallCount: finished.length,
      recentToolErrors: finished.length - 1 - lastGood,
      executionMode,
      workflowKind,
    });
    if (!route) return;
    const level = clampThinkingLevel(route.thinkingLevel, offered);
    const limit = AbortSignal.any([signal, AbortSignal.timeout(longestChangeMs)]);
    await options.select(id, "thought_level", level, limit);
  }
}

/** A failure may be known only some time after the call has ended. */
const isFailure = ({ call, hasFailed }: FinishedCall) =>
  hasFailed || call.status === "failed" || isErrorLikeResult(call.rawOutput);

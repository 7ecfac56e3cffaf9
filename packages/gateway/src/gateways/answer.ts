import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import type { AnswerUsage } from "../gemini/answer.ts";
import type { GeminiClient } from "../gemini/client.ts";
import type { GeminiContent } from "../gemini/content.ts";
import { AnswerStep, RefusedAnswerError } from "./answer-step.ts";
import type { AgentTool, PackedTranslation } from "./translation.ts";

/** An answer on its way from Gemini to an agent: each gateway writes it down in its agent's form. */
export type AnswerPart =
  | { type: "text"; text: string }
  /** `kept` is for us: the agent brings it back with the thought. */
  | { type: "thought"; text: string; kept?: string }
  | { type: "call"; id: string; tool: AgentTool; args: Record<string, unknown> }
  /** Comes twice: when a search begins, and when it is over. */
  | { type: "search"; entry: WebSearchEntry }
  | { type: "usage"; usage: AnswerUsage }
  | { type: "end"; reason: "finished" | "length" };

export interface AnswerOptions {
  client: GeminiClient;
  translation: PackedTranslation;
  /** The answer comes in steps. */
  isReplay: boolean;
  /** Finishes a search that has begun. */
  search: (begun: WebSearchEntry) => Promise<WebSearchEntry>;
  /** Hears once of each request that the model has answered. */
  onUsage: (usage: AnswerUsage) => void;
  signal: AbortSignal;
}

/**
 * Asks the model, and goes on asking as long as it only searches: agents leave that to their model's
 * service. Parts that come together are given together.
 */
export async function* answerRequest(options: AnswerOptions): AsyncGenerator<AnswerPart[], void> {
  const more: GeminiContent[] = [];
  for (let isSecondTry = false; ;) {
    const step = new AnswerStep(options, more);
    yield* step.run();
    if (step.isUnfinished) more.push(...step.contents);
    // Now and then a model says nothing at all, and speaks when it is asked again.
    else if (step.isSilent && !isSecondTry) isSecondTry = true;
    else if (step.reason === "MAX_TOKENS") return yield [{ type: "end", reason: "length" }];
    else if (step.isSilent) throw new RefusedAnswerError("The model gave no answer.");
    else return yield [{ type: "end", reason: "finished" }];
  }
}

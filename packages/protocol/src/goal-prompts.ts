import { textStart } from "./values.ts";

export interface GoalPass {
  objective: string;
  /** When the goal counts as reached. */
  criteria?: string | undefined;
  iteration: number;
  maxIterations: number;
}

const maximumSummaryLength = 500;

/** The first message with which an agent sets out for a goal. */
export function buildGoalStartPrompt(pass: GoalPass): string {
  return goalPrompt("Work towards this goal, over several turns if it needs them.", pass);
}

/** The message that sends an agent on after a turn that did not reach the goal. */
export function buildGoalContinuePrompt(pass: GoalPass): string {
  return goalPrompt("Go on working towards this goal from where your last turn ended.", pass);
}

function goalPrompt(opening: string, { objective, criteria, iteration, maxIterations }: GoalPass) {
  return [
    opening,
    `Goal:\n${objective}`,
    criteria && `It is reached when:\n${criteria}`,
    `This is turn ${iteration} of at most ${maxIterations}. Get as far as you can in it, and check your ` +
      "results before you call the goal reached.",
    "End your answer with one short paragraph on what is done and what is left. Below it, on a line of " +
      "its own, write [GOAL_COMPLETE] if the goal is reached, or else [GOAL_CONTINUE].",
  ]
    .filter(Boolean)
    .join("\n\n");
}

/**
 * What an agent said of its goal at the end of a turn. Without its mark the goal is not reached; the
 * summary is the paragraph before the mark.
 */
export function parseGoalOutcome(text: string): { completed: boolean; summary?: string } {
  const parts = text.split(/\[GOAL_(COMPLETE|CONTINUE)\]/i);
  const mark = parts.at(-2);
  if (mark === undefined) return { completed: false };
  const paragraphs = (parts.at(-3) ?? "").trim().split(/\n\s*\n/);
  const summary = textStart((paragraphs.at(-1) ?? "").trim(), maximumSummaryLength);
  return { completed: mark.toUpperCase() === "COMPLETE", ...(summary && { summary }) };
}

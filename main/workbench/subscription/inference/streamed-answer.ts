import type { Interaction, InteractionStep } from "@zundra/gateway/interactions";
import { hexId, type OnPiece, thoughtSource } from "./engine-steps.ts";
import { StepStream } from "./step-stream.ts";

/** Writes one answer as events, in the form of the Interactions API. */
export class StreamedAnswer {
  readonly stream = new StepStream();
  /** Numbers of steps that have begun, by where their text comes from. */
  readonly #begun = new Map<string, number>();
  #count = 0;

  constructor(model: unknown) {
    const interaction = { id: hexId("subint"), model, status: "in_progress" };
    this.stream.publish({ event_type: "interaction.start", interaction });
  }

  readonly write: OnPiece = (source, text) => {
    const isThought = source === thoughtSource;
    let index = this.#begun.get(source);
    if (index === undefined) {
      index = this.#begin(isThought ? { type: "thought", summary: [] } : emptyOutput);
      this.#begun.set(source, index);
    }
    const delta = isThought
      ? { type: "thought_summary", content: { type: "text", text } }
      : { type: "text", text };
    this.stream.publish({ event_type: "step.delta", index, delta });
  };

  complete(
    interaction: Interaction,
    sourceOf: (step: InteractionStep) => string | undefined,
  ): void {
    for (const step of interaction.steps ?? []) {
      const index = this.#begun.get(sourceOf(step) ?? "") ?? this.#begin(step);
      this.stream.publish({ event_type: "step.stop", index, step });
    }
    this.stream.publish({ event_type: "interaction.completed", interaction });
    this.stream.finish();
  }

  #begin(step: InteractionStep): number {
    const index = this.#count;
    this.#count += 1;
    this.stream.publish({ event_type: "step.start", index, step });
    return index;
  }
}

const emptyOutput: InteractionStep = { type: "model_output", content: [] };

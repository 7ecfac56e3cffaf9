/** What a scripted model does in one step. All of it, in this order. */
export interface ModelStep {
  thought?: string;
  text?: string;
  calls?: { name: string; args?: Record<string, unknown> }[];
  /** Pages that a search finds. */
  sources?: { url: string; title: string }[];
  /** Pictures or sound that it makes, in Base64. */
  media?: { mimeType: string; data: string }[];
  /** Places that Google Maps vouches for. */
  places?: Record<string, unknown>[];
  /** Pages that it reads itself. */
  pages?: { url: string; status?: string }[];
  /** Refuses instead, as the service does. */
  failure?: { status: number; message?: string; details?: object[] };
  /** Cuts the connection after all this, or goes on without a word until the asker leaves. */
  ending?: "breaks off" | "hangs";
  /** The service's own word for why the answer ends here. */
  stopReason?: string;
  usage?: { input?: number; cached?: number; output?: number; thinking?: number };
}

/** A step can depend on how often it was asked for: 1 at the first time. */
export type ScriptedStep = ModelStep | ((attempt: number) => ModelStep);

/**
 * What a model says to which prompt. Each answer of a turn is one step, counted from the prompt, so a
 * request that is sent again gets the same answer.
 */
export class ModelScript {
  readonly #scripts: { prompt: string; steps: ScriptedStep[]; attempts: number[] }[] = [];

  /** Answers every message that holds `prompt`; of two that fit, the later script counts. */
  add(prompt: string, steps: ScriptedStep[]): void {
    this.#scripts.unshift({ prompt, steps, attempts: [] });
  }

  /** The step that follows `answers` answers to `prompt`. Whoever has no script is greeted. */
  step(prompt: string, answers: number): ModelStep {
    const script = this.#scripts.find((candidate) => prompt.includes(candidate.prompt));
    const step = script?.steps[answers];
    if (!step) return { text: script ? "Done." : "Hello!" };
    const attempt = (script.attempts[answers] = (script.attempts[answers] ?? 0) + 1);
    return typeof step === "function" ? step(attempt) : step;
  }
}

/** A text as it is streamed: in pieces of a few characters, nothing lost between them. */
export function pieces(text = ""): string[] {
  return text.match(/[^]{1,12}/gu) ?? [];
}

export interface ModelUsage {
  input: number;
  cached: number;
  output: number;
  thinking: number;
}

/** About as a service counts: four characters are a token. */
const tokens = (value: unknown) => Math.ceil((JSON.stringify(value) ?? "").length / 4);

export function usageOf(step: ModelStep, request: unknown): ModelUsage {
  const { thought, text, calls } = step;
  return {
    input: tokens(request),
    cached: 0,
    output: tokens([text, calls]),
    thinking: thought ? tokens(thought) : 0,
    ...step.usage,
  };
}

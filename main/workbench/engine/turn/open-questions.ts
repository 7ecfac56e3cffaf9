import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { RuntimeRequest, TurnHappening } from "../../contracts/runtime-contract.ts";
import { acpErrorCodes, ZundraAcpError } from "../acp/acp-error.ts";

interface OpenQuestion {
  settle: (result: unknown) => void;
  cancel: () => void;
  parse: (answer: RequestAnswer) => unknown;
}

export interface QuestionOptions {
  /** The answer in the engine's words; fails with a sentence for the user, who can then answer again. */
  parse: (answer: RequestAnswer) => unknown;
  /** What the engine gets when nobody answers any more. */
  cancelled: unknown;
  signal: AbortSignal;
}

const mostOpen = 64;

/** What the engine wants to know of the user. Time closes none of it; the answer, the engine or the turn's end does. */
export class OpenQuestions {
  readonly #tell: (happening: TurnHappening) => void;
  readonly #open = new Map<string, OpenQuestion>();

  constructor(tell: (happening: TurnHappening) => void) {
    this.#tell = tell;
  }

  get size(): number {
    return this.#open.size;
  }

  /** Fails when the engine asks too much, or the same again. */
  check(id: string): void {
    if (this.#open.has(id) || this.#open.size >= mostOpen) {
      throw new ZundraAcpError(acpErrorCodes.invalidRequest);
    }
  }

  /** Settles with the answer in the engine's words. */
  ask(request: RuntimeRequest, { parse, cancelled, signal }: QuestionOptions): Promise<unknown> {
    const { id } = request;
    this.check(id);
    return new Promise((resolve) => {
      const settle = (result: unknown) => {
        this.#open.delete(id);
        signal.removeEventListener("abort", cancel);
        resolve(result);
      };
      const cancel = () => {
        settle(cancelled);
        this.#tell({ type: "request-cancelled", requestId: id });
      };
      this.#open.set(id, { settle, cancel, parse });
      signal.addEventListener("abort", cancel, { once: true });
      this.#tell({ type: "request", request });
    });
  }

  answer(id: string, answer: RequestAnswer): void {
    const question = this.#open.get(id);
    if (!question) throw new Error("This Zundra request is no longer active.");
    question.settle(question.parse(answer));
  }

  cancelAll(): void {
    for (const question of this.#open.values()) question.cancel();
  }
}

import { randomUUID } from "node:crypto";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { UserError } from "@zundra/protocol/user-error";
import type { TurnHappening } from "../contracts/runtime-contract.ts";
import type { AnswerEngine, AppServerMessage } from "./app-server-connection.ts";
import { deedOf, type EngineQuestion, questionForUser, refusalOf, replyTo } from "./questions.ts";
import { HelperWorker, type ThreadWorker } from "./thread-worker.ts";

export interface TurnQuestionsOptions {
  cwd: string;
  tell: (happening: TurnHappening) => void;
}

/** What the tool wants to know in one turn. */
export class TurnQuestions {
  readonly #options: TurnQuestionsOptions;
  readonly #open = new Map<
    string,
    { question: EngineQuestion; id: unknown; answer: AnswerEngine }
  >();

  constructor(options: TurnQuestionsOptions) {
    this.#options = options;
  }

  ask(
    { id, method = "", params = {} }: AppServerMessage,
    answer: AnswerEngine,
    asker: ThreadWorker,
  ): void {
    const question: EngineQuestion = { method, params };
    const { cwd, tell } = this.#options;
    const refusal = refusalOf(question);
    if (refusal) {
      answer({ refusal });
      return;
    }
    const deed = deedOf(question);
    const shown = questionForUser(question, asker.openCalls);
    const requestId = randomUUID();
    this.#open.set(requestId, { question, id, answer });
    tell({
      type: "request",
      request: {
        id: requestId,
        method: shown.method,
        params: {
          cwd,
          ...shown.params,
          ...(asker instanceof HelperWorker && { childThreadId: asker.threadId }),
        },
        ...(deed && { deed }),
      },
    });
  }

  answer(requestId: string, answer: RequestAnswer): void {
    const open = this.#open.get(requestId);
    if (!open) throw new UserError("error.requestExpired");
    this.#open.delete(requestId);
    open.answer(replyTo(open.question, answer));
  }

  /** The tool needs no answer any more. */
  withdraw(id: unknown): void {
    for (const [requestId, open] of this.#open) {
      if (open.id !== id) continue;
      this.#open.delete(requestId);
      this.#options.tell({ type: "request-cancelled", requestId });
    }
  }
}

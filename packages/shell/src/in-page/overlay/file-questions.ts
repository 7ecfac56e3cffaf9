import type { FileAnswerMessage, FileQuestions, FromScript } from "./messages.ts";

/** Asks the main process about files. */
export class FileLine {
  readonly #send: (message: FromScript) => void;
  readonly #waiting = new Map<number, (value: unknown) => void>();
  #last = 0;

  constructor(send: (message: FromScript) => void) {
    this.#send = send;
  }

  of(chooser: number): FileQuestions {
    const ask = <Answer>(method: keyof FileQuestions, ...args: string[]): Promise<Answer> =>
      new Promise((resolve) => {
        const question = ++this.#last;
        this.#waiting.set(question, (value) => resolve(value as Answer));
        this.#send({ type: "file-question", chooser, question, method, args });
      });
    return {
      list: (folder, entry = "") => ask("list", folder, entry),
      createFolder: (folder, name) => ask("createFolder", folder, name),
      saveTarget: (folder, name, extension = "") => ask("saveTarget", folder, name, extension),
    };
  }

  receive({ question, value }: FileAnswerMessage): void {
    this.#waiting.get(question)?.(value);
    this.#waiting.delete(question);
  }
}

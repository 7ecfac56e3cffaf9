import type { Session } from "../browser/connection.ts";
import type { ShellLine, ToBridge, ToLayer } from "../in-page/messages.ts";

/** Above this many characters it is faster to let the page fetch a message. */
const longestMessage = 100_000;

interface Options {
  session: Session;
  /** The world of the shown page where the line ends, if there is a page. */
  context: () => string | undefined;
  /** Keeps a text until the page fetches it; gives the paths of its pieces on the page's origin. */
  addParcels: (text: string) => string[];
}

/** The main process's end of the line to a page. Messages arrive in the order of the calls. */
export class PageLine {
  readonly #options: Options;
  #batch: string[] = [];
  /** The layer's script is in every page: what comes between two pages is for the next one. */
  #held: ToLayer[] = [];

  constructor(options: Options) {
    this.#options = options;
  }

  /** Throws where the message can't be written as JSON. */
  toBridge(message: ToBridge): void {
    if (this.#options.context()) this.#add("bridge", message);
  }

  toLayer(message: ToLayer): void {
    if (this.#options.context()) this.#add("layer", message);
    else this.#held.push(message);
  }

  /** A new page is there. */
  open(): void {
    const held = this.#held;
    this.#held = [];
    for (const message of held) this.#add("layer", message);
  }

  /** Without being asked the browser leaves a page faster. */
  askBeforeLeaving(ask: boolean): void {
    this.#evaluate(callOf("askBeforeLeaving", ask));
  }

  #add(receiver: "bridge" | "layer", message: ToBridge | ToLayer): void {
    const text = JSON.stringify(message);
    const call =
      text.length > longestMessage
        ? callOf("fetched", receiver, this.#options.addParcels(text))
        : callOf(receiver, text);
    if (this.#batch.push(call) > 1) return;
    queueMicrotask(() => {
      this.#evaluate(this.#batch.join(";"));
      this.#batch = [];
    });
  }

  #evaluate(expression: string): void {
    const uniqueContextId = this.#options.context();
    if (uniqueContextId) {
      this.#options.session.tell("Runtime.evaluate", { expression, uniqueContextId });
    }
  }
}

function callOf<Name extends keyof ShellLine>(name: Name, ...args: Parameters<ShellLine[Name]>) {
  return `shellLine.${name}(${args.map((arg) => JSON.stringify(arg)).join()})`;
}

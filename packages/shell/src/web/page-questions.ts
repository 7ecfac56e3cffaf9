import type { HostWindow } from "../host/host-window.ts";
import type { PageDialog } from "../in-page/host/messages.ts";
import type { PageAnswer, PageQuestion } from "../views.ts";

/** A page that asks as often is no longer heard, until its user does something in it. */
const mostAsked = 4;

/** A page that asks again at once must not take the keyboard from its own question, in milliseconds. */
const nextQuestion = 50;

interface Options {
  host: HostWindow;
  /** The page's frame in the host page. */
  frame: number;
  /** Whoever has the page decides what becomes of a question. */
  ask: (question: PageQuestion) => void;
  /** It asks and asks, and may do nothing else. */
  onInsisting: () => void;
}

/** What a page asks its user. Its scripts stand still until there is an answer. */
export class PageQuestions {
  readonly #options: Options;
  #open: { id: number; settle: (answer: PageAnswer) => void } | undefined;
  /** Since the user's hand was on the page. */
  #asked = 0;
  #isSilent = false;

  constructor(options: Options) {
    this.#options = options;
  }

  ask({ question: id, kind, message, suggestion }: PageDialog): void {
    this.#asked += 1;
    if (this.#asked > mostAsked) {
      this.#answer(id, { yes: false });
      this.silence();
      this.#options.onInsisting();
      return;
    }
    const { host, frame, ask } = this.#options;
    let isDecided = false;
    const settled = new Promise<PageAnswer>((settle) => (this.#open = { id, settle }));
    ask({
      type: kind,
      message,
      suggestion,
      settled,
      show: (asker) => {
        isDecided = true;
        const shown = host.call("showQuestion", frame, asker);
        shown.then(
          () => host.keyboard.refresh(frame),
          () => {},
        );
      },
      answer: (answer) => {
        isDecided = true;
        if (this.#open?.id === id) this.#answer(id, answer);
      },
    });
    if (!isDecided) this.#answer(id, { yes: false });
  }

  /** The user has answered what is shown. */
  answered(id: number, answer: PageAnswer): void {
    if (this.#open?.id === id) this.#answer(id, answer);
  }

  /** Nobody wants to hear the page any more. */
  silence(): void {
    const { host, frame } = this.#options;
    if (!this.#isSilent) host.tell("silence", frame, true);
    this.#isSilent = true;
    if (this.#open) this.#answer(this.#open.id, { yes: false });
  }

  /** The user's hand is on the page, or another document has come. */
  hear(): void {
    const { host, frame } = this.#options;
    this.#asked = 0;
    if (this.#isSilent) host.tell("silence", frame, false);
    this.#isSilent = false;
  }

  /** The page has gone without an answer. */
  forget(): void {
    this.#options.host.tell("forgetQuestion", this.#options.frame);
    this.#open?.settle({ yes: false });
    this.#open = undefined;
  }

  #answer(id: number, answer: PageAnswer): void {
    const { host, frame } = this.#options;
    if (this.#open?.id === id) {
      this.#open.settle(answer);
      this.#open = undefined;
    }
    host.tell("answer", id, answer.yes, answer.text);
    const goOn = () => {
      if (!this.#open) void host.keyboard.refresh(frame);
    };
    setTimeout(goOn, nextQuestion).unref();
  }
}

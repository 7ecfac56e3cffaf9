/** How often a page is asked for a sign of life, in milliseconds. */
const interval = 5000;
/** As many signs may stay away in a row: a busy computer can be slow, too. */
const mostMissed = 4;

interface Options {
  /** Resolves, or rejects, when the page has time for us. */
  ask: () => Promise<unknown>;
  /** Whether it stands still for a good reason. */
  mayRest: () => boolean;
  lost: () => void;
}

/**
 * Notices a page that is caught in an endless loop. Its window can't even be closed: the browser asks
 * the page first, and waits for ever, since it takes us for somebody who looks for the page's faults.
 */
export class Heartbeat {
  readonly #options: Options;
  #timer: NodeJS.Timeout | undefined;
  #isAnswered = true;
  #missed = 0;

  constructor(options: Options) {
    this.#options = options;
  }

  start(): void {
    this.stop();
    this.#isAnswered = true;
    this.#missed = 0;
    this.#timer = setInterval(() => this.#beat(), interval).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #beat(): void {
    if (this.#isAnswered || this.#options.mayRest()) this.#missed = 0;
    else this.#missed += 1;
    if (this.#missed >= mostMissed) {
      this.stop();
      this.#options.lost();
    } else if (this.#isAnswered) {
      this.#isAnswered = false;
      const answered = () => (this.#isAnswered = true);
      this.#options.ask().then(answered, answered);
    }
  }
}

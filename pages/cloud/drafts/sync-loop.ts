/** How long it waits after each failure, in milliseconds; then always as long as the last time. */
const pauses = [1000, 3000, 10_000, 30_000, 60_000];
const longestPause = 60_000;
/** A failure that is over soon is nobody's business. */
const patience = 60_000;

export interface SyncLoopOptions {
  /** False while there is nobody to talk to. */
  isOnline: () => boolean;
  /** It has failed for a while, or will fail until the user does something. */
  onProblem: (error: unknown) => void;
  onSuccess: () => void;
  /** The same would fail again, however often it is tried. */
  isLasting: (error: unknown) => boolean;
}

/** Work that is done some time after there is a reason for it, until it has succeeded. */
export class SyncLoop {
  readonly #task: () => Promise<void>;
  readonly #options: SyncLoopOptions;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** When the timer looks, and from when on there is something to do: each letter puts that off. */
  #looksAt = Infinity;
  #dueAt = 0;
  #running: Promise<void> | undefined;
  #isDue = false;
  #isDisposed = false;
  #failures = 0;
  #failedSince: number | undefined;
  #isTold = false;

  constructor(task: () => Promise<void>, options: SyncLoopOptions) {
    this.#task = task;
    this.#options = options;
  }

  /** Every new reason begins the wait anew. */
  schedule(delay = 2000): void {
    if (this.#isDisposed) return;
    this.#isDue = true;
    if (!this.#running) this.#arm(delay);
  }

  /** At once. Rejects when it fails; it is tried again all the same. */
  flush(): Promise<void> {
    if (this.#isDisposed) return Promise.resolve();
    this.#isDue = true;
    this.#disarm();
    if (this.#running) return this.#running;
    if (!this.#options.isOnline()) {
      this.#forgetFailures();
      return Promise.resolve();
    }
    const running = this.#run();
    this.#running = running;
    return running;
  }

  /** The network is gone. */
  pause(): void {
    this.#disarm();
    this.#forgetFailures();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#disarm();
  }

  get #canRun(): boolean {
    return this.#isDue && !this.#isDisposed && this.#options.isOnline();
  }

  async #run(): Promise<void> {
    let pause = pauses[0]!;
    try {
      while (this.#canRun) {
        this.#isDue = false;
        await this.#task();
        this.#forgetFailures();
        this.#isTold = false;
        if (!this.#isDisposed) this.#options.onSuccess();
      }
    } catch (error) {
      this.#isDue = true;
      pause = this.#failed(error);
      throw error;
    } finally {
      this.#running = undefined;
      if (this.#canRun) this.#arm(pause);
    }
  }

  #failed(error: unknown): number {
    const { isLasting, isOnline, onProblem } = this.#options;
    const pause = isLasting(error) ? longestPause : (pauses[this.#failures] ?? longestPause);
    this.#failures += 1;
    this.#failedSince ??= Date.now();
    const isNews = isLasting(error) || Date.now() - this.#failedSince >= patience;
    if (isNews && !this.#isTold && isOnline() && !this.#isDisposed) {
      this.#isTold = true;
      onProblem(error);
    }
    return pause;
  }

  #forgetFailures(): void {
    this.#failures = 0;
    this.#failedSince = undefined;
  }

  #arm(delay: number): void {
    this.#dueAt = performance.now() + delay;
    if (this.#looksAt > this.#dueAt) this.#look(delay);
  }

  #look(delay: number): void {
    this.#disarm();
    this.#looksAt = performance.now() + delay;
    this.#timer = setTimeout(() => {
      const rest = this.#dueAt - performance.now();
      if (rest > 0) this.#look(rest);
      else void this.flush().catch(() => undefined);
    }, delay);
  }

  #disarm(): void {
    clearTimeout(this.#timer);
    this.#looksAt = Infinity;
  }
}

import { type Clock, steadyClock } from "@zundra/system/clock";
import type { CodexEngine } from "./engine.ts";
import type { CodexRuntime } from "./codex-runtime.ts";

/** How long the tool waits for more work, in milliseconds. It holds some hundred megabytes meanwhile. */
const restAfterMs = 10 * 60_000;

interface Options {
  engine: Pick<CodexEngine, "rpc" | "start">;
  runtime: Pick<CodexRuntime, "rest">;
  clock?: Clock | undefined;
}

/** Ends a tool that nobody has used for some time, and starts it again for whoever begins to write. */
export class IdleEngine {
  readonly #options: Options;
  #isAsleep = false;
  #resting: Promise<void> | undefined;
  #stopWaiting = () => {};

  constructor(options: Options) {
    this.#options = options;
  }

  /** Somebody asks the tool something, or starts it. */
  used(): void {
    this.#isAsleep = false;
    this.#stopWaiting();
    const { clock = steadyClock } = this.#options;
    this.#stopWaiting = clock.after(restAfterMs, () => {
      this.#resting = this.#rest();
    });
  }

  /** Somebody writes, and may soon send it. Nobody hears of a failure: the next turn tells. */
  async wake(): Promise<void> {
    await this.#resting;
    if (this.#isAsleep) await this.#options.engine.start().catch(() => {});
  }

  /** The tool was ended for another reason, and mustn't come back by itself. */
  stop(): void {
    this.#isAsleep = false;
    this.#stopWaiting();
  }

  async #rest(): Promise<void> {
    const { engine, runtime } = this.#options;
    if (!engine.rpc.running) return;
    const hasEnded = await runtime.rest().catch(() => false);
    if (hasEnded) this.#isAsleep = true;
    else this.used();
  }
}

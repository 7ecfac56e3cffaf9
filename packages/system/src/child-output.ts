import type { ChildProcess } from "node:child_process";
import type { Socket } from "node:net";
import type { Readable } from "node:stream";
import { setImmediate as afterInput } from "node:timers/promises";
import { settlesWithin } from "./limits.ts";

/** More than a system keeps of what was written and not yet read; Linux keeps about 200 KB. */
const longestRemainder = 1024 * 1024;

export type OutputState = "over" | "being read" | "held open";

type Output = Readable & Pick<Socket, "bytesRead">;

/**
 * Both outputs of a child, and when they are over. Normally that is when the system closes them. But a
 * process that left the child's group may hold them open, and even write to them: nobody must hang on
 * that. Our own reader may take its time, on the other hand, and still gets all that the child wrote.
 */
export class ChildOutput {
  readonly #child: ChildProcess;
  readonly #outputs: readonly Output[];
  readonly #closed: Promise<void>;
  /** How many bytes can have come from the child's own processes, counted from their start. */
  #mostBytes = Infinity;

  constructor(child: ChildProcess) {
    this.#child = child;
    this.#outputs = [child.stdout, child.stderr] as unknown as Output[];
    this.#closed = new Promise((resolve) => void child.once("close", () => resolve()));
  }

  /** The child's own processes are gone: only what they left in the pipes can still come from them. */
  writersEnded(): void {
    this.#mostBytes = this.#arrivedBytes() + longestRemainder;
  }

  /**
   * Waits for the end of the outputs, but not for a reader that takes its time, and cuts off whoever
   * else holds them open.
   */
  async settle(withinMs: number): Promise<OutputState> {
    if (await settlesWithin(this.#closed, withinMs)) return "over";
    if (await this.#isBeingRead()) return "being read";
    for (const output of this.#outputs) output.destroy();
    if (this.#child.connected) this.#child.disconnect();
    return "held open";
  }

  /** Whether something that the child itself wrote, or its end, still waits for our reader. */
  async #isBeingRead(): Promise<boolean> {
    while (this.#arrivedBytes() < this.#mostBytes) {
      const arrived = this.#arrivedBytes();
      await this.#letArrive();
      const unread = this.#outputs.filter((output) => output.readableLength > 0);
      // Nobody ever began to read these.
      for (const output of unread) if (output.readableFlowing === null) output.resume();
      if (unread.length > 0) return true;
      if (this.#arrivedBytes() === arrived) break;
    }
    // An end that came while the reader was busy shows only when somebody asks again.
    await this.#letArrive();
    return this.#outputs.every((output) => output.readableEnded || output.destroyed);
  }

  /** Lets all arrive that stands in the pipes unnoticed, data or their end. */
  async #letArrive(): Promise<void> {
    for (const output of this.#outputs) if (output.readableLength === 0) output.read(0);
    // The first may come before the system is asked for input, the second can't.
    await afterInput();
    await afterInput();
  }

  #arrivedBytes(): number {
    return this.#outputs.reduce((sum, { bytesRead }) => sum + bytesRead, 0);
  }
}

import type { TurnItem } from "@zundra/protocol/records/turn";
import { clockTickMs } from "./file-snapshots.ts";
import { couldWriteUnnamedFiles } from "./writing-items.ts";

/**
 * When something of a turn ran that may write any file. What was changed at other times is the work of somebody
 * else.
 */
export class WritingTimes {
  readonly #begin = Date.now();
  /** By item; the end is missing while it runs. */
  readonly #times = new Map<string, { from: number; to?: number }>();

  note(item: TurnItem): void {
    if (!couldWriteUnnamedFiles([item])) return;
    const isRunning = item.status === "inProgress" || item.status === "starting";
    // Of some that have ended nobody told when they began.
    const { from } = this.#times.get(item.id) ?? { from: isRunning ? Date.now() : this.#begin };
    this.#times.set(item.id, isRunning ? { from } : { from, to: Date.now() });
  }

  /**
   * Without a time, as for a file that is gone: whether there is any such time. The same for an earlier one than the
   * turn's: the file came with its folder, which was moved.
   */
  include(time?: number): boolean {
    const times = [...this.#times.values()];
    if (time === undefined || time < this.#begin - clockTickMs) return times.length > 0;
    return times.some(
      ({ from, to = Infinity }) => time >= from - clockTickMs && time <= to + clockTickMs,
    );
  }
}

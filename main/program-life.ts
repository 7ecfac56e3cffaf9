import { Listeners } from "@zundra/shell/listeners";
import { oneByOne } from "./one-by-one.ts";

/** Where the program stands between its start and its end, and the queue of what changes it. */
export class ProgramLife {
  /** The first window was asked for. Until then nothing is shown for requests from outside. */
  desktopReady = false;
  /** Taken back when a quit fails. */
  quitting = false;
  /** All services have stopped; nothing holds the next quit back. */
  shutdownComplete = false;
  /** Ends a program that can't go on, and tells the user the reason. */
  endFor: (reason: string) => void;
  readonly #quitBegun = new Listeners();

  /** For what must be done at once, before the services stop one after the other. */
  readonly onQuitBegun = this.#quitBegun.add;

  /**
   * Runs changes of accounts, keys, preferences and outside apps one after the other, the end of the
   * program included.
   */
  readonly serialize = oneByOne();

  /** Until there are services to stop, `endFor` ends at once. */
  constructor(endFor: ProgramLife["endFor"] = () => {}) {
    this.endFor = endFor;
  }

  beginQuit(): void {
    this.quitting = true;
    this.#quitBegun.emit();
  }
}

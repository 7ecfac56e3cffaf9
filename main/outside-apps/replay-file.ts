import {
  onReplayStateChanged,
  restoreReplayState,
  snapshotReplayState,
} from "@zundra/gateway/replay";
import { readStateText } from "@zundra/system/json-state";
import { writePrivateFile } from "../files/private-file.ts";

const delayMs = 700;

/** Keeps on the disk what the local gateways remember. */
export class ReplayFile {
  readonly #path: string;
  #timer: NodeJS.Timeout | undefined;

  constructor(path: string) {
    this.#path = path;
    onReplayStateChanged(() => {
      this.#timer ??= setTimeout(() => this.persistReplay(), delayMs).unref();
    });
  }

  /** A file that can't be used changes nothing, and stays as it is until there is something to write. */
  load(): void {
    try {
      const text = readStateText(this.#path);
      if (text !== undefined) restoreReplayState(JSON.parse(text));
    } catch (error) {
      console.error("What the local gateways remembered can't be used:", error);
    }
  }

  /** A failure costs the gateways some time, and nobody their way out of the program. */
  persistReplay(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    try {
      writePrivateFile(this.#path, JSON.stringify(snapshotReplayState()));
    } catch (error) {
      console.error("What the local gateways remember was not saved:", error);
    }
  }
}

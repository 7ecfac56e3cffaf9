import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ChatScope } from "@zundra/protocol/records/choices";
import { moveOver } from "@zundra/system/replace-file";
import { type FileSnapshot, FolderSnapshot } from "./file-snapshots.ts";

/** A turn that runs, or ran when the program was killed. */
export interface RunningTurn {
  turnId: string;
  folder: string;
  scope: ChatScope;
}

interface SavedTurn extends RunningTurn {
  files: [string, FileSnapshot][];
  reached: [string, boolean][];
}

const fileEnd = ".json";

/** What running turns found, so that their work can be undone even if the program is killed. */
export class RunningTurns {
  readonly #folder: string;

  constructor(root: string) {
    this.#folder = join(root, "checkpoints", "running");
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
  }

  /** Not flushed: a power cut may take it. */
  async save(chatId: string, turn: RunningTurn, found: FolderSnapshot): Promise<void> {
    const path = this.#path(chatId);
    const saved: SavedTurn = { ...turn, files: [...found.files], reached: [...found.reached] };
    await writeFile(`${path}.tmp`, JSON.stringify(saved), { mode: 0o600 });
    moveOver(`${path}.tmp`, path);
  }

  remove(chatId: string): void {
    rmSync(this.#path(chatId), { force: true });
  }

  /** By chat: those that were left. */
  list(): string[] {
    return readdirSync(this.#folder).flatMap((name) => {
      if (name.endsWith(fileEnd)) return name.slice(0, -fileEnd.length);
      rmSync(join(this.#folder, name), { force: true });
      return [];
    });
  }

  read(chatId: string): (RunningTurn & { found: FolderSnapshot }) | undefined {
    try {
      const { files, reached, ...turn } = JSON.parse(
        readFileSync(this.#path(chatId), "utf8"),
      ) as SavedTurn;
      return { ...turn, found: new FolderSnapshot(files, reached) };
    } catch {
      // Cut by a power failure: the items of the turn still tell something.
      return undefined;
    }
  }

  #path(chatId: string): string {
    return join(this.#folder, chatId + fileEnd);
  }
}

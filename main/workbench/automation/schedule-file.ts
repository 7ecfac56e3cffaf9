import { lstatSync, realpathSync, statSync } from "node:fs";
import { readStateText } from "@zundra/system/json-state";
import { makeParentFolders, replaceFile } from "@zundra/system/replace-file";

/**
 * `schedules.json`. It may be a link, which stays. What somebody else has written there since we last read
 * or wrote it is never written over.
 */
export class ScheduleFile {
  readonly #path: string;
  #known: string | undefined;

  constructor(path: string) {
    this.#path = path;
  }

  /** Nothing when there is no file. */
  read(): string | undefined {
    this.#known = readStateText(this.#path);
    return this.#known;
  }

  write(text: string): void {
    makeParentFolders(this.#path);
    const isLink = lstatSync(this.#path, { throwIfNoEntry: false })?.isSymbolicLink();
    const target = isLink ? realpathSync(this.#path) : this.#path;
    const mode = statSync(target, { throwIfNoEntry: false })?.mode ?? 0o600;
    replaceFile(target, text, {
      mode: mode & 0o777,
      beforeReplace: () => {
        if (readStateText(target) === this.#known) return;
        throw new Error(
          "Scheduled tasks changed in another window. Reopen the app before saving to preserve those changes.",
        );
      },
    });
    this.#known = text;
  }
}

import { access } from "node:fs/promises";
import { settlesWithin } from "@zundra/system/limits";

/** Most disks have woken up by then. */
const patienceMs = 2000;

/**
 * Tells which folders can be read. A share on a network may never answer, and a program that reads there stands still:
 * until it answers, such a folder counts as gone.
 */
export class FolderChecks {
  readonly #look: (path: string) => Promise<unknown>;
  readonly #patienceMs: number;
  /** Each look that gets no answer occupies one of the program's few readers, so there is one a folder. */
  readonly #looks = new Map<string, Promise<boolean>>();

  constructor(look: (path: string) => Promise<unknown> = access, waitMs = patienceMs) {
    this.#look = look;
    this.#patienceMs = waitMs;
  }

  isThere(path: string): Promise<boolean> {
    const known = this.#looks.get(path);
    if (known) return known;
    const answer = this.#look(path);
    const isThere = settlesWithin(answer, this.#patienceMs).catch(() => false);
    this.#looks.set(path, isThere);
    const forget = () => void this.#looks.delete(path);
    answer.then(forget, forget);
    return isThere;
  }
}

import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Whether the system is dark, kept from run to run: the first window opens before the browser tells. */
export class SystemColours {
  readonly #file: string;

  constructor(profileFolder: string) {
    this.#file = join(profileFolder, "system-is-dark");
  }

  wereDark(): boolean {
    return existsSync(this.#file);
  }

  keep(dark: boolean): void {
    if (dark === this.wereDark()) return;
    try {
      if (dark) writeFileSync(this.#file, "");
      else rmSync(this.#file);
    } catch {
      // The next run begins with the wrong colours for a moment.
    }
  }
}

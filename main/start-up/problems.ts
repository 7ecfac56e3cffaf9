import { DamagedFileError, StuckFileError } from "@zundra/system/damaged-file";
import { t } from "../texts.ts";

/** Takes what reaches no caller: everything for the log, and for the user what needs attention. */
export class Problems {
  readonly #warnings: string[] = [];
  /** Where files are now that could not be read. */
  readonly #keptFiles: string[] = [];
  #tell: ((warning: string) => void) | undefined;

  readonly report = (error: unknown): void => {
    console.error(error);
    if (error instanceof StuckFileError) this.warn(error.message);
    if (!(error instanceof DamagedFileError)) return;
    this.#keptFiles.push(error.keptAs);
    this.#tellAll();
  };

  warn(warning: string): void {
    this.#warnings.push(warning);
    this.#tellAll();
  }

  /** From now on there is a window that can tell it. What came before is told at once, since a window shows one notice. */
  tellBy(tell: (warning: string) => void): void {
    this.#tell = tell;
    this.#tellAll();
  }

  #tellAll(): void {
    if (!this.#tell) return;
    const told = this.#warnings.splice(0);
    const path = this.#keptFiles.splice(0).join(", ");
    if (path) told.push(t("local.damagedFile", { path }));
    if (told.length > 0) this.#tell(told.join(" "));
  }
}

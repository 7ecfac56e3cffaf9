import type { Theme, ThemeSource } from "./desktop-shell.ts";
import type { CompanionEvent } from "./in-page/companion/messages.ts";
import { Listeners } from "./listeners.ts";

/** Which colours the windows use: the system's, or those that were asked for. */
export class ShellTheme implements Theme {
  readonly #changed = new Listeners();
  readonly onChanged = this.#changed.add;
  readonly #apply: (source: ThemeSource) => void;
  #source: ThemeSource = "system";
  #systemDark = false;

  constructor(apply: (source: ThemeSource) => void) {
    this.#apply = apply;
  }

  get source(): ThemeSource {
    return this.#source;
  }

  set source(source: ThemeSource) {
    this.#change(() => {
      this.#source = source;
      this.#apply(source);
    });
  }

  get dark(): boolean {
    return this.#source === "system" ? this.#systemDark : this.#source === "dark";
  }

  hear(event: CompanionEvent): void {
    if (event.type !== "page-ready" && event.type !== "dark") return;
    this.#change(() => (this.#systemDark = event.dark));
  }

  #change(action: () => void): void {
    const before = this.dark;
    action();
    if (this.dark !== before) this.#changed.emit();
  }
}

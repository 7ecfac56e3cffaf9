import type { Theme, ThemeSource } from "./desktop-shell.ts";
import type { CompanionEvent } from "./in-page/companion/messages.ts";
import { Listeners } from "./listeners.ts";

interface Options {
  /** Turns all pages to the colours of the moment. */
  show: () => void;
}

/** Which colours the windows use: the system's, or those that were asked for. */
export class ShellTheme implements Theme {
  readonly #changed = new Listeners();
  readonly onChanged = this.#changed.add;
  readonly #options: Options;
  #source: ThemeSource = "system";
  #systemDark = false;

  constructor(options: Options) {
    this.#options = options;
  }

  get source(): ThemeSource {
    return this.#source;
  }

  set source(source: ThemeSource) {
    this.#change(() => (this.#source = source));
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
    if (this.dark === before) return;
    this.#options.show();
    this.#changed.emit();
  }
}

import { UserError } from "@zundra/protocol/user-error";
import type { LocalCredentials, StoredKey } from "./local-credentials.ts";

export interface GeminiKeyOptions {
  credentials: LocalCredentials;
  /** Lets the key pay, which the user may have switched off. */
  enable: () => void;
  /** Told whenever another key is in use; it must not fail. */
  changed: () => void;
}

const noKey: StoredKey = { key: null, unreadable: false };

/** The user's own Gemini key, as the program uses it. */
export class GeminiKey {
  readonly #options: GeminiKeyOptions;
  #held = noKey;

  constructor(options: GeminiKeyOptions) {
    this.#options = options;
  }

  get current(): string | null {
    return this.#held.key;
  }

  get unreadable(): boolean {
    return this.#held.unreadable;
  }

  load(): void {
    if (this.#held.key === null) this.#held = this.#options.credentials.read();
  }

  /** Lets nobody use the key from now on. The returned function takes that back. */
  withhold(): () => void {
    const held = this.#held;
    this.#held = noKey;
    return () => this.#use(held);
  }

  storeKey(key: string): void {
    if (key === "") throw new UserError("error.enterKey");
    this.#options.credentials.write(key);
    this.#options.enable();
    dropInheritedKey();
    this.#use({ key, unreadable: false });
  }

  /** Takes the key out of use; its file goes with `forget`. */
  drop(): void {
    dropInheritedKey();
    this.#use(noKey);
  }

  forget(): void {
    this.#options.credentials.clear();
  }

  #use(held: StoredKey): void {
    this.#held = held;
    this.#options.changed();
  }
}

/** What the user decides here counts more than what agents would inherit. */
function dropInheritedKey(): void {
  delete process.env.GEMINI_API_KEY;
}

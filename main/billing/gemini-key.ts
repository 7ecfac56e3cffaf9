import { t } from "../texts.ts";
import type { LocalCredentials, StoredKey } from "./local-credentials.ts";

/** The user's own Gemini key, as the program uses it. */
export class GeminiKey {
  readonly #credentials: LocalCredentials;
  readonly #changed: () => void;
  #held: StoredKey = { key: null, unreadable: false };

  /** `changed` is told whenever another key is in use; it must not fail. */
  constructor(credentials: LocalCredentials, changed: () => void) {
    this.#credentials = credentials;
    this.#changed = changed;
  }

  get current(): string | null {
    return this.#held.key;
  }

  get unreadable(): boolean {
    return this.#held.unreadable;
  }

  load(): void {
    if (this.#held.key === null) this.#held = this.#credentials.read();
  }

  /** Lets nobody use the key from now on. The returned function takes that back. */
  withhold(): () => void {
    const held = this.#held;
    this.#held = { key: null, unreadable: false };
    return () => this.#use(held);
  }

  storeKey(key: string): void {
    if (key === "") throw new Error(t("error.enterKey"));
    this.#credentials.write(key);
    this.#use({ key, unreadable: false });
  }

  /** Takes the key out of use; its file goes with `forget`. */
  drop(): void {
    this.#use({ key: null, unreadable: false });
  }

  forget(): void {
    this.#credentials.clear();
  }

  #use(held: StoredKey): void {
    this.#held = held;
    this.#changed();
  }
}

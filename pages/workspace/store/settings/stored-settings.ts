/** Where a page keeps its small settings: the browser's local storage, or one like it. */
export type SettingsStorage = Pick<Storage, "getItem" | "setItem"> &
  Partial<Pick<Storage, "length" | "key" | "removeItem">>;

const keyOf = (name: string) => `zundra.ui.${name}`;

/** The look of the page is there before anybody signs in, and stays when they leave. */
const pageSettings: readonly string[] = ["appearance", "language"];

/**
 * What is remembered of single chats grows with their number, and a browser's storage has room for five
 * million characters. Without its notes a chat opens as if for the first time.
 */
const chatNotes = ["artifactViewed.v1:", "previewChoice.v1:"].map(keyOf);

function removeNotes(storage: SettingsStorage, isOver: (key: string) => boolean): void {
  const keys = Array.from(
    { length: storage.length ?? 0 },
    (_, place) => storage.key?.(place) ?? "",
  );
  for (const key of keys) {
    if (chatNotes.some((note) => key.startsWith(note)) && isOver(key)) storage.removeItem?.(key);
  }
}

/** Storage that is full makes room, so that no setting is lost to notes. */
function put(storage: SettingsStorage, key: string, text: string): void {
  try {
    storage.setItem(key, text);
  } catch {
    removeNotes(storage, () => true);
    storage.setItem(key, text);
  }
}

/**
 * What a page remembers, each setting as JSON. All but its look belongs to the account: the next one must
 * not begin with the last one's permission. Storage that fails costs the memory, never the page.
 */
export class StoredSettings {
  readonly #given: SettingsStorage | undefined;
  /** Whose settings these are, where there are accounts. */
  account: string | undefined;

  constructor(storage?: SettingsStorage) {
    this.#given = storage;
  }

  /** A browser may forbid its storage, and then throws when it is only named. */
  get #storage(): SettingsStorage {
    return this.#given ?? localStorage;
  }

  #keyOf(name: string): string {
    const isOwn = this.account !== undefined && !pageSettings.includes(name);
    return isOwn ? `${keyOf(name)}@${this.account}` : keyOf(name);
  }

  /** Nothing where the setting is missing or can't be read; whoever reads checks what it is. */
  read(name: string): unknown {
    try {
      return JSON.parse(this.#storage.getItem(this.#keyOf(name)) ?? "null") ?? undefined;
    } catch {
      return undefined;
    }
  }

  save(name: string, value: unknown): void {
    try {
      put(this.#storage, this.#keyOf(name), JSON.stringify(value));
    } catch {
      // Full or forbidden: the setting holds until the page is closed.
    }
  }

  /** The chat was deleted. */
  forgetChat(chatId: string): void {
    try {
      removeNotes(this.#storage, (key) => key.includes(chatId));
    } catch {
      // As above.
    }
  }

  /** Calls back whenever another window has saved one of these settings, until the answer is called. */
  onChange<Name extends string>(names: readonly Name[], changed: (name: Name) => void): () => void {
    const hear = ({ key }: StorageEvent) => {
      const name = names.find((own) => this.#keyOf(own) === key);
      if (name) changed(name);
    };
    globalThis.window?.addEventListener("storage", hear);
    return () => globalThis.window?.removeEventListener("storage", hear);
  }

  readWord<Word extends string>(name: string, isWord: IsWord<Word>): Word | undefined {
    return readStoredWord(name, isWord, this.#given);
  }
}

type IsWord<Word extends string> = (value: unknown) => value is Word;

/**
 * A setting that is one word and that the page needs before it has a store. It stands there as it
 * is, or as JSON where the store wrote it.
 */
export function readStoredWord<Word extends string>(
  name: string,
  isWord: IsWord<Word>,
  storage?: Pick<Storage, "getItem">,
): Word | undefined {
  try {
    const text = (storage ?? localStorage).getItem(keyOf(name));
    if (isWord(text)) return text;
    const value: unknown = JSON.parse(text ?? "null");
    return isWord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function storeWord(name: string, word: string): void {
  try {
    put(localStorage, keyOf(name), word);
  } catch {
    // As above.
  }
}

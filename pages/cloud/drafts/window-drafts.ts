import type { DraftChanges, DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";
import { applyChange } from "@zundra/protocol/text-change";

/**
 * The drafts of this window, as its page tells them edit by edit. A letter costs nothing: edits are put
 * together when somebody asks.
 */
export class WindowDrafts {
  #entries: Map<string, DraftEntry>;
  #currentKey: string;
  #edits: DraftChanges[] = [];

  constructor(saved: DraftSnapshot | null) {
    this.#entries = new Map(saved?.entries.map((entry) => [entry.key, entry]));
    this.#currentKey = saved?.currentKey ?? "";
  }

  edited(changes: DraftChanges): void {
    this.#edits.push(changes);
  }

  get entries(): ReadonlyMap<string, DraftEntry> {
    this.#settle();
    return this.#entries;
  }

  /** Of the draft that the window shows. */
  get currentKey(): string {
    this.#settle();
    return this.#currentKey;
  }

  #settle(): void {
    for (const { currentKey, keys, changed, texts = [] } of this.#edits.splice(0)) {
      const entries = new Map(this.#entries);
      for (const entry of changed) entries.set(entry.key, entry);
      for (const { key, before, ...change } of texts) {
        const entry = entries.get(key);
        if (entry?.draft.length !== before) continue;
        entries.set(key, { ...entry, draft: applyChange(entry.draft, change) });
      }
      this.#entries = new Map(
        keys.flatMap((key) => {
          const entry = entries.get(key);
          return entry ? [[key, entry] as const] : [];
        }),
      );
      this.#currentKey = currentKey;
    }
  }
}

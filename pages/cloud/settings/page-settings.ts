import { isRecord } from "@zundra/protocol/values";
import { createDebouncedTask } from "../debounced-task.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";

/** Between a change and its writing, in milliseconds. */
const writeDelay = 100;

/** What pages remember of how they look, by account. All its windows share it, entry by entry. */
export class PageSettings {
  readonly #context: FacadeContext;
  #values = new Map<string, string>();
  #write: ((key: string) => void) | undefined;
  /** Resolves when the account's settings are there; never rejects. */
  ready: Promise<void> = Promise.resolve();

  constructor(context: FacadeContext) {
    this.#context = context;
    context.onAccount((account) => this.#begin(account));
  }

  readonly storage = {
    getItem: (key: string): string | null => this.#values.get(key) ?? null,
    setItem: (key: string, value: string): void => {
      if (!this.#write) return;
      this.#values.set(key, value);
      this.#write(key);
    },
  };

  #begin(account: CloudAccount): void {
    const { synced, unavailable } = this.#context;
    const values = new Map<string, string>();
    const changed = new Set<string>();
    this.#values = values;

    const writer = createDebouncedTask(
      async () => {
        const cache = await account.client.cache;
        const entries = [...changed].map((key) => [key, values.get(key)] as const);
        await cache.mutateMetadata("uiPreferences", {}, (stored) =>
          Object.assign(stored, Object.fromEntries(entries)),
        );
        for (const [key, written] of entries) if (values.get(key) === written) changed.delete(key);
        if (account.isCurrent()) synced("ui-preferences");
      },
      {
        delay: writeDelay,
        retryDelay: 5000,
        onError: () => unavailable("ui-preferences", "Could not save workspace preferences."),
      },
    );
    this.#write = (key) => {
      changed.add(key);
      writer.schedule();
    };
    account.onEnd(() => {
      writer.dispose();
      this.#values = new Map();
      this.#write = undefined;
    });

    this.ready = this.#read(account, values);
  }

  async #read(account: CloudAccount, values: Map<string, string>): Promise<void> {
    const { synced, unavailable } = this.#context;
    try {
      const { preferences } = await account.start;
      if (!account.isCurrent()) return;
      for (const [key, value] of Object.entries(isRecord(preferences) ? preferences : {})) {
        if (typeof value === "string" && !values.has(key)) values.set(key, value);
      }
      synced("preferences");
    } catch {
      if (!account.isCurrent()) return;
      unavailable("preferences", "Could not read workspace preferences.");
    }
  }
}

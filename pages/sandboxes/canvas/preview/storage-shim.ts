/** What a page in a sandbox has no right to, and most pages take for granted. */

class MemoryStorage {
  readonly #values = new Map<string, string>();

  get length(): number {
    return this.#values.size;
  }

  key(index: unknown): string | null {
    return [...this.#values.keys()][Number(index) || 0] ?? null;
  }

  getItem(key: unknown): string | null {
    return this.#values.get(String(key)) ?? null;
  }

  setItem(key: unknown, value: unknown): void {
    this.#values.set(String(key), String(value));
  }

  removeItem(key: unknown): void {
    this.#values.delete(String(key));
  }

  clear(): void {
    this.#values.clear();
  }
}

/** Pages also write `localStorage.name = "…"`. */
function memoryStorage(): MemoryStorage {
  const storage = new MemoryStorage();
  return new Proxy(storage, {
    get(_target, name) {
      const member: unknown = Reflect.get(storage, name, storage);
      if (typeof member === "function") return member.bind(storage) as unknown;
      return (
        member ?? (typeof name === "string" ? (storage.getItem(name) ?? undefined) : undefined)
      );
    },
    set(_target, name, value) {
      if (!(name in storage)) storage.setItem(name, value);
      return true;
    },
    deleteProperty(_target, name) {
      storage.removeItem(name);
      return true;
    },
  });
}

function works(read: () => unknown): boolean {
  try {
    read();
    return true;
  } catch {
    return false;
  }
}

function standInFor(name: "localStorage" | "sessionStorage"): void {
  if (works(() => window[name].getItem("__zundra_probe__"))) return;
  const storage = memoryStorage();
  Object.defineProperty(window, name, {
    configurable: true,
    enumerable: true,
    get: () => storage,
  });
}

export function standInForStorage(): void {
  standInFor("localStorage");
  standInFor("sessionStorage");

  if (!works(() => document.cookie)) {
    let cookie = "";
    Object.defineProperty(document, "cookie", {
      configurable: true,
      get: () => cookie,
      set: (value: unknown) => {
        [cookie = ""] = String(value).split(";");
      },
    });
  }

  for (const name of ["pushState", "replaceState"] as const) {
    const change = history[name].bind(history);
    history[name] = (...state) => {
      works(() => change(...state));
    };
  }

  // Keys reach a page only once it has the focus.
  addEventListener("pointerdown", () => window.focus(), true);
}

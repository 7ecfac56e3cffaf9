/** What this browser remembers, also where it lets only the tab do so. */
const storages = () => [() => localStorage, () => sessionStorage];

/** "" where nothing is remembered. */
export function readBothStorages(key: string): string {
  for (const storage of storages()) {
    try {
      const text = storage().getItem(key);
      if (text) return text;
    } catch {
      // Forbidden: the other one may know it.
    }
  }
  return "";
}

export function writeBothStorages(key: string, value: string): void {
  for (const storage of storages()) {
    try {
      storage().setItem(key, value);
    } catch {
      // It holds until the page is closed.
    }
  }
}

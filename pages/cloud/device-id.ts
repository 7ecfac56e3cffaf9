const key = "zundra.workspace.device";
const isId = (text: string | null): text is string => /^[a-f0-9-]{36}$/i.test(text ?? "");

/** Under which id the cloud knows the pages of this browser. */
export function deviceIdOf(storage: Pick<Storage, "getItem" | "setItem">): string {
  try {
    const known = storage.getItem(key);
    if (isId(known)) return known;
    const id = crypto.randomUUID();
    storage.setItem(key, id);
    return id;
  } catch {
    // Without a storage, each page counts as a device of its own.
    return crypto.randomUUID();
  }
}

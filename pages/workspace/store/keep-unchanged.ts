type Fields = Readonly<Record<string, unknown>>;

const isObject = (value: unknown): value is object => typeof value === "object" && value !== null;

const idOf = (value: unknown): unknown => (isObject(value) && "id" in value ? value.id : undefined);

/**
 * Gives what came anew, with every part that is equal to before as the object that it was: whatever
 * is drawn or computed from an unchanged turn or item stands still. Entries of a list are known by
 * their `id`, others by their place. For plain data, as it comes from the main process.
 */
export function keepUnchanged<Value>(before: unknown, now: Value): Value;
export function keepUnchanged(before: unknown, now: unknown): unknown {
  if (before === now || !isObject(before) || !isObject(now)) return now;
  if (Array.isArray(now)) return Array.isArray(before) ? keepEntries(before, now) : now;
  return Array.isArray(before) ? now : keepFields(before as Fields, now as Fields);
}

function keepEntries(before: readonly unknown[], now: readonly unknown[]): readonly unknown[] {
  const known = new Map(before.map((entry) => [idOf(entry), entry]));
  const kept = now.map((entry, index) => {
    const id = idOf(entry);
    return keepUnchanged(id === undefined ? before[index] : known.get(id), entry);
  });
  const isSame = kept.length === before.length && kept.every((entry, at) => entry === before[at]);
  return isSame ? before : kept;
}

function keepFields(before: Fields, now: Fields): Fields {
  const names = Object.keys(now);
  const isCountSame = names.length === Object.keys(before).length;
  // Most records have no parts, and come by the thousand.
  if (isCountSame && names.every((name) => before[name] === now[name] && name in before)) {
    return before;
  }
  const kept = names.map((name) => keepUnchanged(before[name], now[name]));
  const isSame =
    isCountSame && names.every((name, at) => kept[at] === before[name] && name in before);
  return isSame ? before : Object.fromEntries(names.map((name, at) => [name, kept[at]]));
}

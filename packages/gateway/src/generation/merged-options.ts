import { isRecord } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** The later options over the earlier ones, and so with each record in them. */
export function mergedOptions(base: Fields, over: Fields): Fields {
  const changes = Object.entries(over).map(([name, value]) => {
    const before = base[name];
    return [name, isRecord(before) && isRecord(value) ? mergedOptions(before, value) : value];
  });
  return { ...base, ...Object.fromEntries(changes) };
}

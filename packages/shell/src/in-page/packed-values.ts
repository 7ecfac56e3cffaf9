import type { PackedValues } from "./messages.ts";

export function pack(values: readonly unknown[]): PackedValues {
  const absent = values.flatMap((value, at) => (value === undefined ? [at] : []));
  return absent.length === 0 ? { values: [...values] } : { values: [...values], absent };
}

export function unpack({ values, absent = [] }: PackedValues): unknown[] {
  const unpacked = [...values];
  for (const at of absent) unpacked[at] = undefined;
  return unpacked;
}

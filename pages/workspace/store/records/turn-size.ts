import type { TurnRecord } from "@zundra/protocol/records/turn";

const sizes = new WeakMap<TurnRecord, number>();

/** About how many characters a value holds, names included. */
export function sizeOf(value: unknown): number {
  if (typeof value === "string") return value.length;
  if (typeof value !== "object" || value === null) return 8;
  let size = 16;
  for (const name in value) size += name.length + sizeOf(value[name as keyof typeof value]);
  return size;
}

export function sizeOfTurn(turn: TurnRecord): number {
  const known = sizes.get(turn);
  if (known !== undefined) return known;
  const size = sizeOf(turn);
  sizes.set(turn, size);
  return size;
}

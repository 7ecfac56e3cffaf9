import { type TurnItem, turnItemSchema, type TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";

const { items: _inner, ...fields } = turnItemSchema.shape;
type Field = keyof typeof fields;

/** Most members are texts, and most texts are where they belong. */
const texts = new Set<string>(
  Object.entries(fields).flatMap(([name, schema]) => (schema.safeParse("").success ? [name] : [])),
);

const isSound = (name: string, value: unknown): boolean =>
  (typeof value === "string" && texts.has(name)) ||
  !Object.hasOwn(fields, name) ||
  fields[name as Field].safeParse(value).success;

/**
 * Agents, other devices and damaged files bring the turns. Whoever draws them trusts the types of their
 * items, so a member that has another goes, and the rest is shown.
 */
export function soundTurn(turn: TurnRecord): TurnRecord {
  const items = soundItems(turn.items);
  return items === turn.items ? turn : { ...turn, items };
}

export function soundItems(items: TurnItem[]): TurnItem[] {
  if (!Array.isArray(items)) return [];
  const sound = items.flatMap((item) => (isRecord(item) ? [soundItem(item)] : []));
  const isUnchanged =
    sound.length === items.length && sound.every((item, at) => item === items[at]);
  return isUnchanged ? items : sound;
}

function soundItem(item: TurnItem): TurnItem {
  const inner = item.items === undefined ? undefined : soundItems(item.items);
  const members = Object.entries(item);
  if (inner === item.items && members.every(([name, value]) => isSound(name, value))) return item;
  const kept = members.filter(([name, value]) => name !== "items" && isSound(name, value));
  const required = { id: "", type: "unknown" };
  return { ...required, ...Object.fromEntries(kept), ...(inner && { items: inner }) };
}

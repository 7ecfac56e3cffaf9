/** Where the items of a chat were made. */
export interface ChatPlace {
  id?: string | undefined;
  cwd?: string | null | undefined;
  scope?: string | undefined;
}

interface TurnOf<Item> {
  id: string;
  items?: readonly Item[] | undefined;
}

export interface ChatOf<Item> extends ChatPlace {
  turns?: readonly TurnOf<Item>[] | undefined;
}

interface Remembered<Value> {
  place: string;
  value: Value;
}

interface RememberedChat<Item, Part, Whole> extends Remembered<Whole> {
  turns: readonly TurnOf<Item>[];
  /** Of each turn. */
  found: readonly (readonly Part[])[];
}

const nothing: readonly never[] = [];

/**
 * Makes a function that finds something in the items of a chat and puts it together. What was found in an item or
 * turn is found once, since records never change, and the whole stays the same object while nothing new is found:
 * a streamed word costs one item.
 */
export function rememberedByTurn<Item extends object, Part, Whole>(
  find: (item: Item, turnId: string, chat: ChatPlace) => readonly Part[],
  join: (parts: readonly Part[], chat: ChatOf<Item>) => Whole,
): (chat: ChatOf<Item>) => Whole {
  const byItem = new WeakMap<Item, Remembered<readonly Part[]>>();
  const byTurn = new WeakMap<TurnOf<Item>, Remembered<readonly Part[]>>();
  /** By the chat's first item, which lives as long as the chat is open. */
  const wholes = new WeakMap<object, RememberedChat<Item, Part, Whole>>();

  return (chat) => {
    const { turns = [] } = chat;
    const place = JSON.stringify([chat.id, chat.cwd, chat.scope]);
    const inItem = (item: Item, turnId: string) =>
      remembered(byItem, item, place, () => find(item, turnId, chat));
    const inTurn = (turn: TurnOf<Item>) =>
      remembered(byTurn, turn, place, () =>
        joined(turn.items ?? [], (item) => inItem(item, turn.id)),
      );

    const first = turns[0]?.items?.[0] ?? turns[0];
    const last = first && wholes.get(first);
    const known = last?.place === place ? last : undefined;
    const found = turns.map((turn, index) =>
      known && turn === known.turns[index] ? (known.found[index] ?? nothing) : inTurn(turn),
    );
    const isSameWhole = known && isSameFound(known.found, found);
    const value = isSameWhole ? known.value : join(found.flat(), chat);
    if (first) wholes.set(first, { place, turns, found, value });
    return value;
  };
}

function remembered<Key extends object, Value>(
  known: WeakMap<Key, Remembered<Value>>,
  key: Key,
  place: string,
  find: () => Value,
): Value {
  const own = known.get(key);
  if (own?.place === place) return own.value;
  const value = find();
  known.set(key, { place, value });
  return value;
}

/** Most entries hold nothing. */
function joined<Entry, Part>(
  entries: readonly Entry[],
  partsOf: (entry: Entry) => readonly Part[],
): readonly Part[] {
  const all: Part[] = [];
  for (const entry of entries) for (const part of partsOf(entry)) all.push(part);
  return all.length > 0 ? all : nothing;
}

const isSame = <Part>(one: readonly Part[], other: readonly Part[] | undefined) =>
  one === other ||
  (one.length === other?.length && one.every((part, place) => part === other[place]));

/** A turn in which nothing is found changes nothing, even when it is new. */
function isSameFound<Part>(
  one: readonly (readonly Part[])[],
  other: readonly (readonly Part[])[],
): boolean {
  const length = Math.max(one.length, other.length);
  for (let index = 0; index < length; index += 1) {
    if (!isSame(one[index] ?? nothing, other[index] ?? nothing)) return false;
  }
  return true;
}

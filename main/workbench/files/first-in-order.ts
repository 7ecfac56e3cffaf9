import type { PausingWork } from "@zundra/system/steps";

/** The first `count` of many, in order, without sorting them all. */
export function* firstInOrder<Item>(
  items: Iterable<Item>,
  count: number,
  compare: (a: Item, b: Item) => number,
): PausingWork<Item[]> {
  const first: Item[] = [];
  let seen = 0;
  for (const item of items) {
    if ((seen += 1) % 500 === 0) yield;
    const last = first[count - 1];
    if (last !== undefined && compare(last, item) <= 0) continue;
    first.splice(placeOf(item, first, compare), 0, item);
    if (first.length > count) first.pop();
  }
  return first;
}

/** Behind all that are equal to it. */
function placeOf<Item>(
  item: Item,
  sorted: readonly Item[],
  compare: (a: Item, b: Item) => number,
): number {
  let [low, high] = [0, sorted.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (compare(sorted[middle] as Item, item) <= 0) low = middle + 1;
    else high = middle;
  }
  return low;
}

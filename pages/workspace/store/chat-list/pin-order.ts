/** Entries are "chat:" or "project:" and an id. */
type Order = readonly string[];

/** `first`, and then what else had a place. */
export const withFirst = (order: Order, first: Order): string[] => [
  ...first,
  ...order.filter((entry) => !first.includes(entry)),
];

export function movedBeside(
  group: Order,
  entry: string,
  target: string,
  side: "before" | "after",
): Order {
  if (entry === target || !group.includes(entry) || !group.includes(target)) return group;
  const others = group.filter((other) => other !== entry);
  return others.toSpliced(others.indexOf(target) + (side === "after" ? 1 : 0), 0, entry);
}

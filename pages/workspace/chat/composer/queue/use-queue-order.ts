import type { QueuedMessage } from "@zundra/protocol/records/queue";
import { useEffect, useRef, useState } from "react";

type Items = readonly QueuedMessage[];

interface Wish {
  /** The order that the user made, by id. */
  order: readonly string[];
  /** How many of its steps nobody has confirmed yet. */
  open: number;
  /** The messages when the last step was confirmed; newer ones have the order that holds. */
  confirmed?: Items;
}

const idsOf = (items: Items) => items.map(({ id }) => id);

/** The messages as the user has put them, and after them what has come since. */
function arranged(items: Items, order: readonly string[]): Items {
  const place = new Map(order.map((id, index) => [id, index]));
  const placeOf = ({ id }: QueuedMessage) => place.get(id) ?? order.length;
  return items.toSorted((a, b) => placeOf(a) - placeOf(b));
}

export interface QueueOrderOptions {
  items: Items;
  onReorder: (id: string, index: number) => unknown;
  onError: (error: unknown) => void;
}

/** Shows another order at once; the program hears of its steps one after the other. */
export function useQueueOrder({ items, onReorder, onError }: QueueOrderOptions) {
  const [wish, setWish] = useState<Wish>();
  const steps = useRef<Promise<unknown>>(Promise.resolve());
  const newest = useRef(items);
  useEffect(() => {
    newest.current = items;
  });

  const shown = wish ? arranged(items, wish.order) : items;
  const isSame = shown.every((item, index) => item === items[index]);
  const isOver = wish?.open === 0 && (isSame || wish.confirmed !== items);
  if (isOver) setWish(undefined);

  const reorder = (from: number, to: number): void => {
    const id = shown[from]?.id;
    if (id === undefined || from === to) return;
    const others = idsOf(shown).toSpliced(from, 1);
    const order = others.toSpliced(to, 0, id);
    setWish((before) => ({ order, open: (before?.open ?? 0) + 1 }));
    const step = steps.current.then(() => onReorder(id, to));
    steps.current = step.then(
      () => setWish((now) => now && { ...now, open: now.open - 1, confirmed: newest.current }),
      (error: unknown) => {
        setWish(undefined);
        onError(error);
      },
    );
  };
  return { shown, reorder };
}

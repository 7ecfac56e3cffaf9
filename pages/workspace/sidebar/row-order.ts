import { movedBeside } from "../store/chat-list/pin-order.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";
import type { PinnedItem } from "./pinned-items.ts";

type Side = "before" | "after";

/** Rows that the user can put into another order. Entries are known by their keys. */
export interface RowOrder {
  keys: readonly string[];
  /** What moves when the entry is taken: a chat in a group takes the whole group along. */
  moves: (entry: string) => string | undefined;
  place: (entry: string, target: string, side: Side) => void;
}

const own = (keys: readonly string[]) => (entry: string) =>
  keys.includes(entry) ? entry : undefined;

export function projectOrder(
  keys: readonly string[],
  { chatList }: Pick<WorkspaceController, "chatList">,
): RowOrder {
  const place: RowOrder["place"] = (entry, target, side) =>
    chatList.reorderPinned(entry, target, side, keys);
  return { keys, moves: own(keys), place };
}

const chatKey = ({ id }: { id: string }) => `chat:${id}`;

/** The order of all that is pinned, and that of the chats in each of its groups. */
export function pinnedOrders(
  items: readonly PinnedItem[],
  { chatList }: Pick<WorkspaceController, "chatList">,
) {
  const keys = items.map(({ key }) => key);
  const chatsOf = new Map(items.map(({ key, chats }) => [key, chats.map(chatKey)]));
  const itemOf = new Map(
    items.flatMap(({ key, chats }) => chats.map((chat) => [chatKey(chat), key])),
  );
  const save = (order: readonly string[], changed?: readonly [string, readonly string[]]) =>
    chatList.setPinnedOrder(
      order.flatMap((key) => (key === changed?.[0] ? changed[1] : (chatsOf.get(key) ?? []))),
    );

  const all: RowOrder = {
    keys,
    moves: (entry) => itemOf.get(entry) ?? own(keys)(entry),
    place: (entry, target, side) => save(movedBeside(keys, entry, target, side)),
  };
  const within = (group: string): RowOrder => {
    const chats = chatsOf.get(group) ?? [];
    return {
      keys: chats,
      moves: own(chats),
      place: (entry, target, side) => save(keys, [group, movedBeside(chats, entry, target, side)]),
    };
  };
  return { all, within };
}

/** Beside which end of the target it would land; between neighbours there is only one way. */
export function sideOf(
  { keys }: Pick<RowOrder, "keys">,
  entry: string,
  target: string,
  isInUpperHalf: boolean,
): Side {
  const distance = keys.indexOf(target) - keys.indexOf(entry);
  if (Math.abs(distance) === 1) return distance < 0 ? "before" : "after";
  return isInUpperHalf ? "before" : "after";
}

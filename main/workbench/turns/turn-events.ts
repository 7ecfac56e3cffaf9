import { isInFlightStatus, mergeToolItem } from "@zundra/protocol/item-status";
import type { GrownText } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord, textStart } from "@zundra/protocol/values";
import type { ChangedItem, TurnNews } from "../chats/turn-news.ts";
import type { RuntimeEvent } from "../contracts/runtime-contract.ts";

type EventOf<Type extends RuntimeEvent["type"]> = Extract<RuntimeEvent, { type: Type }>;

const canReopen = new Set(["plan", "collaborationAgent", "backgroundTask"]);

/** What a command prints beyond this, in characters, comes with its finished item, if at all. */
const maximumStreamedOutput = 1_000_000;

/** One list of items: the turn's own, or that of a helper. */
interface ItemList {
  items: TurnItem[];
  /** The helper's item. */
  helper?: TurnItem;
  /** The item of the turn's own list that holds the helper. */
  root?: TurnItem;
}

/** Puts an item into a turn, or brings it up to date. Nothing comes back when it has no place there. */
export function applyItem(turn: TurnRecord, event: EventOf<"item">): TurnNews | undefined {
  const list = listOf(turn, event.in);
  if (!list) return undefined;
  const item = structuredClone(event.item);
  const hasFailed =
    Boolean(item.error) || item.status === "failed" || item.status === "interrupted";
  const isProgress = item.type !== "collaborationAgent" && !hasFailed;
  const fields = isProgress && endRetry(turn);
  const finished = finishReasoning(list.items, item.type === "reasoning" ? item.id : undefined);
  const known = list.items.find(({ id }) => id === item.id);
  const current = known ? merge(known, item) : item;
  if (!known) list.items.push(current);
  return newsOf(list, [...finished, current], { fields });
}

/** Adds to the text of an item. Nothing comes back when the turn has no such item. */
export function applyDelta(turn: TurnRecord, event: EventOf<"delta">): TurnNews | undefined {
  const list = event.delta === "" ? undefined : listOf(turn, event.in);
  const item = list?.items.findLast(({ id }) => id === event.itemId);
  if (!list || !item) return undefined;
  const isReasoning = event.kind === "reasoning";
  const finished = finishReasoning(list.items, isReasoning ? item.id : undefined);
  const grown = { ...grow(item, event), ...(event.in !== undefined && { in: event.in }) };
  return newsOf(list, finished, { fields: endRetry(turn), grown }, item);
}

const isUnfinishedText = ({ type, status }: TurnItem) =>
  (type === "agentMessage" || type === "reasoning") && isInFlightStatus(status);

/** What the agent had begun to say before it tried again counts no more. Whether something was there. */
export function dropUnfinished(turn: TurnRecord): boolean {
  const kept = turn.items.filter((item) => !isUnfinishedText(item));
  const hasDropped = kept.length < turn.items.length;
  if (hasDropped) turn.items = kept;
  return hasDropped;
}

/** Ends what the agent left open when its turn ended. Gives the items of the turn's own list that hold it. */
export function settleItems(turn: TurnRecord, status: TurnRecord["status"]): TurnItem[] {
  return turn.items.filter((root) => {
    const open = allItems([root]).filter((item) => isInFlightStatus(item.status));
    for (const item of open) item.status = statusAfter(item, status);
    return open.length > 0;
  });
}

function statusAfter({ type, status: left }: TurnItem, status: TurnRecord["status"]) {
  switch (type) {
    case "reasoning":
      return "completed";
    case "agentMessage":
      return status === "interrupted" ? "interrupted" : "completed";
    case "webSearch":
      return status === "failed" ? "failed" : "completed";
    // It may outlive its turn.
    case "backgroundTask":
      return left;
    default:
      return "interrupted";
  }
}

/** The item with this id, wherever in the turn it is. */
export function findItem(turn: TurnRecord, id: string): TurnItem | undefined {
  return (
    turn.items.findLast((item) => item.id === id) ??
    allItems(turn.items).find((item) => item.id === id)
  );
}

/** The news that an item of the turn is new or has changed. */
export function itemNews(turn: TurnRecord, item: TurnItem): TurnNews {
  const holder = turn.items.includes(item) ? undefined : holderOf(turn.items, item);
  const list = holder && listOf(turn, holder.id);
  return newsOf(list ?? { items: turn.items }, [item], {});
}

function allItems(items: readonly TurnItem[]): TurnItem[] {
  return items.flatMap((item) => [item, ...(item.items ? allItems(item.items) : [])]);
}

function holderOf(items: readonly TurnItem[], item: TurnItem): TurnItem | undefined {
  return allItems(items).find((candidate) => candidate.items?.includes(item));
}

function listOf(turn: TurnRecord, helperId: string | undefined): ItemList | undefined {
  if (helperId === undefined) return { items: turn.items };
  for (const root of turn.items) {
    const helper = allItems([root]).find(({ id }) => id === helperId);
    if (helper) return { items: (helper.items ??= []), helper, root };
  }
  return undefined;
}

function newsOf(
  { helper, root }: ItemList,
  items: readonly TurnItem[],
  news: Pick<TurnNews, "fields" | "grown">,
  alsoSaved?: TurnItem,
): TurnNews {
  const changed: ChangedItem[] = items.map((item) => ({ item, in: helper?.id }));
  const own = alsoSaved ? [...items, alsoSaved] : items;
  return { ...news, items: changed, roots: root ? [root] : own };
}

/** Later reports add to earlier ones. What has finished doesn't open again, but a plan or a helper can. */
function merge(known: TurnItem, update: TurnItem): TurnItem {
  const { questions } = known;
  const { result } = update;
  const merged = canReopen.has(known.type) ? { ...known, ...update } : mergeToolItem(known, update);
  if (Array.isArray(questions) && isRecord(result) && !Array.isArray(result.questions)) {
    merged.result = { ...result, questions };
  }
  return Object.assign(known, merged);
}

/** Whoever does something else has stopped thinking. */
export function finishReasoning(items: readonly TurnItem[], except?: string): TurnItem[] {
  const open = items.filter(
    ({ type, status, id }) => type === "reasoning" && status === "inProgress" && id !== except,
  );
  for (const item of open) item.status = "completed";
  return open;
}

function endRetry(turn: TurnRecord): boolean {
  const wasRetrying = turn.retry !== undefined;
  delete turn.retry;
  return wasRetrying;
}

function grow(item: TurnItem, { kind, delta, index = 0 }: EventOf<"delta">): GrownText {
  const { id } = item;
  if (kind === "reasoning") {
    const summary = (item.summary ??= []);
    while (summary.length <= index) summary.push("");
    const at = summary[index]?.length ?? 0;
    summary[index] += delta;
    return { id, field: "summary", index, at, text: delta };
  }
  const field = kind === "output" ? "aggregatedOutput" : "text";
  const before = item[field] ?? "";
  const room = kind === "output" ? Math.max(maximumStreamedOutput - before.length, 0) : Infinity;
  const text = delta.length > room ? textStart(delta, room) : delta;
  item[field] = before + text;
  return { id, field, at: before.length, text };
}

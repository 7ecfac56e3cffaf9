import type { GrownText, WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { keepUnchanged } from "../keep-unchanged.ts";
import { soundItems } from "./sound-turn.ts";
import { sizeOf } from "./turn-size.ts";

type Items = readonly TurnItem[];
export type TurnNews = Omit<
  Extract<WorkbenchEvent, { type: "turn-changed" }>,
  "type" | "chatId" | "turnId"
>;

/** Its agent works no more. Nothing opens it again. */
export const hasEnded = ({ status }: Pick<TurnRecord, "status">): boolean =>
  status === "completed" || status === "failed" || status === "interrupted";

/** Of two states of a turn that events and an answer tell, nobody knows which came first. */
export function newerTurn(told: TurnRecord, read: TurnRecord): TurnRecord {
  if (hasEnded(told)) return told;
  if (hasEnded(read)) return read;
  // A running turn only grows.
  const own = new Map(told.items.map((item) => [item.id, item]));
  const items = read.items.map((item) => {
    const known = own.get(item.id);
    own.delete(item.id);
    return known && sizeOf(known) > sizeOf(item) ? known : item;
  });
  return { ...told, items: [...items, ...own.values()] };
}

/**
 * The turn with what is new in it; what stays the same keeps its objects. Nothing comes back when the
 * news builds on something that never came.
 */
export function withNews(turn: TurnRecord, news: TurnNews): TurnRecord | undefined {
  const { fields, items = [], inner = {}, grown = [] } = news;
  let now: Items | undefined = withItems(turn.items, soundItems(items));
  for (const [helper, own] of Object.entries(inner)) {
    now = now && changeWithin(now, helper, (list) => withItems(list, soundItems(own)));
  }
  for (const text of grown) now = now && changeWithin(now, text.in, (list) => grow(list, text));
  if (!now) return undefined;
  const { checkpoint } = turn;
  const own = fields ? { ...fields, ...(checkpoint && { checkpoint }) } : turn;
  return keepUnchanged(turn, { ...own, items: now as TurnItem[] });
}

function withItems(items: Items, news: Items): Items {
  const newer = new Map(news.map((item) => [item.id, item]));
  const known = items.map((item) => {
    const now = newer.get(item.id);
    newer.delete(item.id);
    return now ?? item;
  });
  return newer.size > 0 || news.length > 0 ? [...known, ...newer.values()] : items;
}

type Change = (items: Items) => Items | undefined;

/** Changes the list itself, or that of a helper, however deep it stands. */
function changeWithin(items: Items, helper: string | undefined, change: Change): Items | undefined {
  if (helper === undefined) return change(items);
  for (const [place, item] of items.entries()) {
    const own = item.items ?? [];
    const now = item.id === helper ? change(own) : own.length && changeWithin(own, helper, change);
    if (now) return items.with(place, { ...item, items: now as TurnItem[] });
  }
  return undefined;
}

function grow(items: Items, { id, field, index = 0, at, text }: GrownText): Items | undefined {
  const place = items.findLastIndex((item) => item.id === id);
  const item = items[place];
  if (!item) return undefined;
  const before = (field === "summary" ? item.summary?.[index] : item[field]) ?? "";
  if (before.length < at) return undefined;
  // What is there already may come again.
  const now = before + text.slice(before.length - at);
  if (now === before) return items;
  if (field !== "summary") return items.with(place, { ...item, [field]: now });
  const summary = [...(item.summary ?? [])];
  while (summary.length < index) summary.push("");
  summary[index] = now;
  return items.with(place, { ...item, summary });
}

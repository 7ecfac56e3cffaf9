import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import type { PausingWork } from "@zundra/system/steps";
import { withoutCounts } from "./chat-summary.ts";
import { mergeTurns } from "./disk/stored-turns.ts";

/** Messages come one at a time. More new turns than this belong to a copy of another chat. */
const manyTurns = 3;

/** The only thing that has changed, besides the chat's own fields; nothing else when there is no turn. */
export interface ChatPart {
  turn?: TurnRecord | undefined;
  /** The only new and changed items. Whoever removes or moves items leaves this out. */
  items?: readonly TurnItem[];
}

/** One saved change: a line that is newer than the chat's file. */
interface ChangeLine {
  /** The chat in short, as it was after the change. */
  summary: ChatSummary;
  /** The fields that were changed by their name alone; without them, all fields are as in the summary. */
  fields?: Record<string, unknown>;
  removedFields?: string[];
  /** All turns, in their order. */
  turnIds?: string[];
  turns?: TurnLine[];
}

interface TurnLine {
  turn: Omit<TurnRecord, "items">;
  items: TurnItem[];
  /** All of the turn's items, where only some are given. */
  itemIds?: string[];
}

/** Collects what has changed in a chat and knows which turns are on disk, so that only news are written. */
export class ChatChanges {
  /** Items that have changed, by turn; "all" where nobody said which. */
  readonly #parts = new Map<TurnRecord, Set<TurnItem> | "all">();
  /** The ids under which turns were saved. */
  #saved = new WeakMap<TurnRecord, string>();
  /** Something was changed, and nobody said what. */
  isUnclear = false;

  add(part: ChatPart | undefined): void {
    if (!part) this.isUnclear = true;
    else if (part.turn) this.#addItems(part.turn, part.items);
  }

  /** To be called with the turns that are on disk, and their ids there. */
  saved(turns: Iterable<[TurnRecord, string]>): void {
    for (const [turn, id] of turns) this.#saved.set(turn, id);
  }

  /** Nobody knows what is on disk. */
  lost(): void {
    this.#saved = new WeakMap();
    this.isUnclear = true;
  }

  /** Whether a line would take so long that it is better to write the whole chat. */
  areMany({ turns }: ChatRecord): boolean {
    return turns.filter((turn) => this.#saved.get(turn) !== turn.id).length > manyTurns;
  }

  /** The line for what was added. It counts as written when `done` is called. */
  describe(chat: ChatRecord, summary: ChatSummary): { line: string; done: () => void } {
    const { turns } = chat;
    const changed = turns.filter((turn, place) => {
      const mayHaveChanged = this.isUnclear && place === turns.length - 1;
      return mayHaveChanged || this.#parts.has(turn) || this.#saved.get(turn) !== turn.id;
    });
    const line: ChangeLine = {
      summary,
      turnIds: turns.map(({ id }) => id),
      turns: changed.map((turn) => this.#describeTurn(turn)),
    };
    const done = () => {
      this.#parts.clear();
      this.saved(withIds(changed));
    };
    return { line: JSON.stringify(line), done };
  }

  #addItems(turn: TurnRecord, items: readonly TurnItem[] | undefined): void {
    const known = this.#parts.get(turn);
    if (!items || known === "all") this.#parts.set(turn, "all");
    else this.#parts.set(turn, new Set([...(known ?? []), ...items]));
  }

  #describeTurn(turn: TurnRecord): TurnLine {
    const { items, ...fields } = turn;
    const part = this.#parts.get(turn) ?? "all";
    const isPart = part !== "all" && this.#saved.get(turn) === turn.id && !this.isUnclear;
    if (!isPart) return { turn: fields, items };
    const itemIds = items.map(({ id }) => id);
    return { turn: fields, items: items.filter((item) => part.has(item)), itemIds };
  }
}

export function withIds(turns: readonly TurnRecord[]): [TurnRecord, string][] {
  return turns.map((turn) => [turn, turn.id]);
}

/** The line for fields that were changed in a chat that isn't open. */
export function describeFields(summary: ChatSummary, changed: object): string {
  const names = Object.entries(changed);
  const line: ChangeLine = {
    summary,
    fields: Object.fromEntries(names.filter(([, value]) => value !== undefined)),
    removedFields: names.flatMap(([name, value]) => (value === undefined ? name : [])),
  };
  return JSON.stringify(line);
}

/** Brings a chat that was read from its file up to date. Lines of another form are passed over. */
export function* applyChanges(chat: ChatRecord, lines: Iterable<unknown>): PausingWork<void> {
  // Those that a line leaves out, too: a later one can bring them back without telling them anew.
  const known = new Map(mergeTurns(chat.turns).map((turn) => [turn.id, turn]));
  for (const line of lines) {
    if (isChangeLine(line, chat.id)) applyChange(chat, known, line);
    yield;
  }
}

function applyChange(chat: ChatRecord, known: Map<string, TurnRecord>, line: ChangeLine): void {
  const { summary, fields = withoutCounts(summary), removedFields, turnIds, turns = [] } = line;
  const removed =
    removedFields ?? Object.keys(chat).filter((name) => name !== "turns" && !(name in fields));
  for (const name of removed) delete chat[name as keyof ChatRecord];
  Object.assign(chat, fields);
  if (!turnIds) return;
  for (const change of turns)
    known.set(change.turn.id, applyTurn(known.get(change.turn.id), change));
  chat.turns = turnIds.flatMap((id) => known.get(id) ?? []);
}

function applyTurn(
  turn: TurnRecord | undefined,
  { turn: fields, items, itemIds }: TurnLine,
): TurnRecord {
  if (!itemIds) return { ...fields, items };
  const known = new Map([...(turn?.items ?? []), ...items].map((item) => [item.id, item]));
  return { ...fields, items: itemIds.flatMap((id) => known.get(id) ?? []) };
}

/** The chat in short as the line tells it, if it is one of this chat's. */
export function summaryOfChange(line: unknown, id: string): ChatSummary | undefined {
  return isChangeLine(line, id) ? line.summary : undefined;
}

/** The program wrote the line itself, and a damaged one is hardly ever JSON: the outline will do. */
function isChangeLine(value: unknown, id: string): value is ChangeLine {
  return isRecord(value) && isRecord(value.summary) && value.summary.id === id;
}

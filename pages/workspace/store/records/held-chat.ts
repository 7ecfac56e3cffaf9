import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { WayBack } from "@zundra/protocol/records/way-back";
import { keepUnchanged } from "../keep-unchanged.ts";
import type { OpenChat } from "../snapshot.ts";
import type { ChatOverlay } from "./chat-overlay.ts";
import { soundTurn } from "./sound-turn.ts";
import { hasEnded, newerTurn, type TurnNews, withNews } from "./turn-news.ts";

type Fields = Omit<ChatRecord, "turns"> & { turnCount: number };

/** A chat as the main process gave it: all turns, or the newest of `turnCount`. */
export interface ReadChat {
  chat: ChatRecord;
  turnCount: number;
}

/** What an event tells of a chat. */
interface ChatNews {
  chat: ChatSummary;
  turn: TurnRecord | undefined;
  /** Something newer was told before. */
  isLate: boolean;
}

/**
 * One chat, as the main process tells it in answers and events. An answer can be older than an event that
 * came before it, and an event can come twice or late: revisions and times say what is newer.
 */
export class HeldChat {
  #fields: Fields;
  #turns: readonly TurnRecord[];
  /** When events last told of the chat itself, and of its turns. */
  #fieldsAt = 0;
  readonly #turnsAt = new Map<string, number>();
  #shown: OpenChat | undefined;
  /** What was shown last; what is equal keeps its object. */
  #lastShown: OpenChat | undefined;
  /** The page has heard all that happened in the running turn. */
  isFollowed = false;

  constructor({ chat: { turns, ...fields }, turnCount }: ReadChat) {
    this.#fields = { ...fields, turnCount };
    this.#turns = turns.map(soundTurn);
  }

  get turns(): readonly TurnRecord[] {
    return this.#turns;
  }

  /** The turns that come before the ones that are here. */
  get #missing(): number {
    return this.#fields.turnCount - this.#turns.length;
  }

  get isWhole(): boolean {
    return this.#missing === 0;
  }

  get isRunning(): boolean {
    const last = this.#turns.at(-1);
    return last !== undefined && !hasEnded(last);
  }

  /** What the page shows of the chat. */
  shown(overlays: readonly ChatOverlay[]): OpenChat {
    if (this.#shown) return this.#shown;
    const { id } = this.#fields;
    let fields = this.#fields as OpenChat;
    let turns = this.#turns;
    for (const overlay of overlays) {
      turns = overlay.turns?.(turns, id) ?? turns;
      fields = { ...fields, ...overlay.fields?.(fields as never) };
    }
    this.#shown = keepUnchanged(this.#lastShown, { ...fields, turns: turns as TurnRecord[] });
    this.#lastShown = this.#shown;
    return this.#shown;
  }

  /** An overlay gives something else now. */
  refresh(): void {
    this.#shown = undefined;
  }

  /**
   * Takes an answer to a question that was asked at a revision. False when it doesn't go together with
   * what events have told since.
   */
  read({ chat: { turns: read, ...fields }, turnCount }: ReadChat, askedAt: number): boolean {
    const known = new Map(this.#turns.map((turn) => [turn.id, turn]));
    const merged = read.map((turn) => {
      const own = known.get(turn.id);
      const isNewer = own && (this.#turnsAt.get(own.id) ?? 0) > askedAt;
      const now = soundTurn(turn);
      return keepUnchanged(own, isNewer ? newerTurn(own, now) : now);
    });
    const readIds = new Set(read.map(({ id }) => id));
    const lastStart = read.at(-1)?.startedAt ?? "";
    const begun = this.#turns.filter(
      ({ id, startedAt }) =>
        !readIds.has(id) && startedAt > lastStart && (this.#turnsAt.get(id) ?? 0) > askedAt,
    );
    const firstRead = Math.max(
      0,
      this.#turns.findIndex(({ id }) => id === read[0]?.id),
    );
    const older = this.#turns.slice(Math.max(0, firstRead + read.length - turnCount), firstRead);

    this.#turns = [...older, ...merged, ...begun];
    if (this.#fieldsAt <= askedAt) {
      this.#fields = keepUnchanged(this.#fields, { ...fields, turnCount });
    }
    for (const [id, at] of this.#turnsAt) if (at <= askedAt) this.#turnsAt.delete(id);
    this.refresh();
    return this.#missing >= 0;
  }

  /** False when something must have been missed. */
  updated({ chat, turn, ...news }: ChatNews, revision: number): boolean {
    const { lastTurnActivityAt: _time, lastWords: _words, ...fields } = chat;
    const isLate = news.isLate || fields.updatedAt < this.#fields.updatedAt;
    const missing = this.#missing;
    const isExchanged = !isLate && hasNewStep(fields.wayBack, this.#fields.wayBack);
    if (turn) this.#put(soundTurn(turn), revision, isLate);
    if (!isLate) {
      this.#fields = keepUnchanged(this.#fields, fields);
      this.#fieldsAt = revision;
      // The user has taken back what came after a turn.
      this.#turns = this.#turns.slice(0, Math.max(0, fields.turnCount - missing));
    }
    this.refresh();
    const hasTurn = !turn || this.#turns.some(({ id }) => id === turn.id);
    return !isLate && !isExchanged && hasTurn && this.#missing === missing;
  }

  /** False when something must have been missed. */
  continues(turnId: string, news: TurnNews, revision: number): boolean {
    const place = this.#turns.findLastIndex(({ id }) => id === turnId);
    const turn = this.#turns[place];
    if (!turn) return false;
    if (hasEnded(turn)) return true;
    const now = withNews(turn, news);
    if (!now) return false;
    this.#turns = this.#turns.with(place, now);
    this.#turnsAt.set(turnId, revision);
    this.refresh();
    return true;
  }

  /** The main process has confirmed a change that no event tells yet. */
  confirm(changes: Partial<Fields>): void {
    this.#fields = { ...this.#fields, ...changes };
    this.refresh();
  }

  #put(turn: TurnRecord, revision: number, isLate: boolean): void {
    const place = this.#turns.findIndex(({ id }) => id === turn.id);
    const own = this.#turns[place];
    if (own && hasEnded(own) && !hasEnded(turn)) return;
    const now = own && isLate ? newerTurn(own, turn) : turn;
    if (own) this.#turns = this.#turns.with(place, keepUnchanged(own, now));
    else if (turn.startedAt >= (this.#turns.at(-1)?.startedAt ?? "")) {
      this.#turns = [...this.#turns, turn];
    } else return;
    this.#turnsAt.set(turn.id, revision);
  }
}

const stepsOf = (wayBack: WayBack | undefined) =>
  [...(wayBack?.undo ?? []), ...(wayBack?.redo ?? [])].map(({ id }) => id);

/** Other turns may have come in the place of the last ones. */
function hasNewStep(now: WayBack | undefined, before: WayBack | undefined): boolean {
  const known = stepsOf(before);
  return stepsOf(now).some((id) => !known.includes(id));
}

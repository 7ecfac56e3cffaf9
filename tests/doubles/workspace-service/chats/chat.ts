import {
  serverMessage,
  sessionDocument,
  type ServerMessage,
  type SessionDocument,
  type SessionEvent,
  type SessionSummary,
  type SessionTurn,
} from "@zundra/protocol/session";
import { readStrictly } from "../transport/read-strictly.ts";
import type { ServiceTime } from "../transport/service-time.ts";
import { applyEvent, isAtWork } from "./apply-event.ts";

const keptEvents = 1000;

/** A chat as the service keeps it: what it is now, and the events that led there. */
export class Chat {
  readonly id: string;
  /** Messages that have come in any way, by the id that their writer gave them. */
  readonly arrived = new Map<string, string>();
  /** Files of the chat's folder in the cloud, by their paths. */
  readonly files = new Map<string, Buffer>();
  /** Those of them that lie in an archive with others. */
  readonly packed = new Map<string, "gzip" | "zstd">();
  /** Files that the chat and its project have both changed. */
  conflict: { files: { path: string }[]; branchRevision: string; headRevision: string } | null =
    null;
  #document: SessionDocument;
  #events: ServerMessage[] = [];
  readonly #time: ServiceTime;
  readonly #tell: (message: ServerMessage, chat: Chat) => void;

  constructor(
    summary: SessionSummary,
    turns: readonly SessionTurn[],
    time: ServiceTime,
    tell: (message: ServerMessage, chat: Chat) => void,
  ) {
    this.id = summary.id;
    const chat = { ...summary, turnCount: turns.length };
    // Turns that are there already have no events, and are told by a snapshot.
    this.#document = { seq: turns.length > 0 ? 1 : 0, chat, turns: [...turns], requests: [] };
    this.#time = time;
    this.#tell = tell;
  }

  get document(): SessionDocument {
    return this.#document;
  }

  get summary(): SessionSummary {
    return this.#document.chat;
  }

  get title(): string {
    return this.summary.title;
  }

  get status(): SessionSummary["status"] {
    return this.summary.status;
  }

  get turns(): readonly SessionTurn[] {
    return this.#document.turns;
  }

  /** The turn at work. */
  get running(): SessionTurn | undefined {
    const last = this.#document.turns.at(-1);
    return last && isAtWork(last) ? last : undefined;
  }

  /** Lets something happen, for everybody who watches. */
  tell(event: SessionEvent): void {
    const at = this.#time.text(this.summary.updatedAt);
    const next = applyEvent(this.#document, event, at);
    const frame = { type: "session.event", seq: next.seq, chatId: this.id, at, event } as const;
    // The service is held to its own rules too.
    const message = readStrictly(serverMessage, withoutGaps(frame));
    this.#document = next;
    this.#events = [...this.#events.slice(1 - keptEvents), message];
    this.#tell(message, this);
  }

  update(changes: Partial<SessionSummary>): void {
    this.tell({ kind: "session.updated", chat: { ...this.summary, ...changes } });
  }

  updateTurn(id: string, changes: Partial<SessionTurn>): void {
    const turn = this.#document.turns.find((one) => one.id === id);
    if (!turn) throw new Error("The chat has no such turn.");
    const { status } = this.summary;
    this.tell({ kind: "turn.updated", turn: { ...turn, ...changes } });
    // Clients take the chat's status from whichever turn they hear of.
    const isLast = this.#document.turns.at(-1)?.id === id;
    if (!isLast && this.summary.status !== status) this.update({ status });
  }

  /** What no event can say: everybody gets the chat anew. */
  replace(changes: Partial<Pick<SessionDocument, "turns" | "requests">>): void {
    const next = { ...this.#document, ...changes, seq: this.#document.seq + 1 };
    const updatedAt = this.#time.text(this.summary.updatedAt);
    this.#document = { ...next, chat: { ...next.chat, turnCount: next.turns.length, updatedAt } };
    this.forget();
    this.#tell(this.#snapshot(), this);
  }

  /** Older events aren't kept any longer; who has missed some gets a snapshot. */
  forget(): void {
    this.#events = [];
  }

  /** What somebody has missed who knows the chat up to an event. */
  since(seq: number): ServerMessage[] {
    const missed = this.#document.seq - seq;
    const isKept = missed >= 0 && missed <= this.#events.length;
    const isUnread = seq === 0 && this.#document.seq > 0;
    return isKept && !isUnread
      ? this.#events.slice(this.#events.length - missed)
      : [this.#snapshot()];
  }

  /** So that an answer kept for a repeated request tells the chat as it is by then. */
  toJSON(): SessionDocument {
    return readStrictly(sessionDocument, withoutGaps(this.#document));
  }

  #snapshot(): ServerMessage {
    return { type: "session.snapshot", chatId: this.id, snapshot: this.toJSON() };
  }
}

/** As it goes over the line, where a member without value is none. */
const withoutGaps = (value: object): unknown => JSON.parse(JSON.stringify(value));

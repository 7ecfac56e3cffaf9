import {
  clientMessage,
  type ClientMessage,
  type DevicePresence,
  type ServerMessage,
  type SessionDocument,
  serverMessage,
} from "@zundra/protocol/session";
import { isRecord } from "@zundra/protocol/values";
import type { WorkspaceCache } from "../cache/workspace-cache.ts";
import { applySessionEvent, type SessionFrame } from "./apply-session-event.ts";
import type { ServiceRequests } from "./service-requests.ts";
import { type SessionChanges, StreamError } from "./session-changes.ts";
import type { SessionDocuments } from "./session-documents.ts";

const authenticationPatience = 10_000;
/** The service lets go of pages that nobody looks at. */
const idleCode = 4001;
const unusableFrame = { code: 4002, reason: "Invalid workspace stream" };
/** Events that are missing are asked for at most this often. */
const gapPause = 1000;
/** So much later than an answer of the service its events may come; else nobody is there any more. */
const newsPatience = 10_000;

const reconnectDelay = (attempt: number) => Math.min(30_000, 350 * 2 ** Math.min(attempt, 7));

/** Nobody can have got this far, so the service sends everything. */
const wholeChat = { seq: Number.MAX_SAFE_INTEGER };

interface Parts {
  /** Of the stream, `ws:` or `wss:`. */
  address: string;
  cache: Promise<WorkspaceCache>;
  requests: ServiceRequests;
  changes: SessionChanges;
  documents: SessionDocuments;
  refreshIndex: () => Promise<void>;
  /** What is to be done whenever the service may be there again. */
  comeOnline: () => void;
}

/** The socket on which the service tells what happens in the chats that are watched. */
export class SessionStream {
  readonly #parts: Parts;
  readonly #watched = new Set<string>();
  /** Chats to be watched as soon as the service knows them. Watched too, while it is asked. */
  readonly #unborn = new Set<string>();
  /** Chats of which events are missing, with the newest event that was seen. */
  readonly #gaps = new Map<string, { seen: number; timer: ReturnType<typeof setTimeout> }>();
  /** The newest event that was known when a chat's events were asked for. */
  readonly #askedAfter = new Map<string, number>();
  /** Chats that an event didn't fit: what is held of them can't be right. */
  readonly #mistrusted = new Set<string>();
  #socket: WebSocket | undefined;
  #newsTimer: ReturnType<typeof setTimeout> | undefined;
  #isConnecting = false;
  #isConnected = false;
  #wasConnected = false;
  #isIdle = false;
  #attempt = 0;
  #reconnecting: ReturnType<typeof setTimeout> | undefined;
  #presence: DevicePresence | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
    parts.requests.signal.addEventListener("abort", () => {
      this.disconnect();
      this.#watched.clear();
    });
  }

  get isConnected(): boolean {
    return this.#isConnected;
  }

  isWatched(chatId: string): boolean {
    return this.#watched.has(chatId);
  }

  async watch(chatId: string): Promise<void> {
    if (this.#watched.has(chatId) || this.#isOver) return;
    const waiting = await (await this.#parts.cache).pending(chatId);
    if (this.#watched.has(chatId)) return;
    if (waiting.some(({ kind }) => kind === "create")) {
      this.#unborn.add(chatId);
      return;
    }
    this.#unborn.delete(chatId);
    this.#watched.add(chatId);
    await this.#subscribe(chatId);
  }

  unwatch(chatId: string): void {
    this.#unborn.delete(chatId);
    if (this.#watched.delete(chatId)) this.#send({ type: "session.unsubscribe", chatId });
  }

  reportPresence(presence: DevicePresence): void {
    this.#presence = presence;
    if (this.#isIdle && (presence.focused || presence.visible)) {
      this.#isIdle = false;
      this.#parts.comeOnline();
    }
    this.#send({ type: "device.presence", presence });
  }

  /**
   * An answer of the service was ahead of the stream. A socket can be dead for many minutes before
   * the system notices, and then this is how we do.
   */
  expectNews(): void {
    const socket = this.#socket;
    if (!socket || !this.#isConnected) return;
    this.#newsTimer ??= setTimeout(() => this.#end(socket), newsPatience);
  }

  async connect(): Promise<void> {
    const { requests, changes, address } = this.#parts;
    const isWanted = !this.#isOver && requests.isOnline && !this.#isIdle;
    if (!isWanted || this.#isConnecting || this.#socket) return;
    this.#isConnecting = true;
    try {
      const answer = await requests.request("/v1/workspace/socket-ticket", "POST");
      const ticket = isRecord(answer) ? answer.ticket : undefined;
      if (typeof ticket !== "string") throw new Error("Invalid socket ticket");
      if (!this.#isOver && requests.isOnline) this.#open(new WebSocket(address), ticket);
    } catch (error) {
      if (this.#isOver) return;
      changes.report("stream", error);
      this.#reconnectLater();
    } finally {
      this.#isConnecting = false;
    }
  }

  /** Until somebody connects again. */
  disconnect(): void {
    clearTimeout(this.#reconnecting);
    this.#reconnecting = undefined;
    this.#socket?.close();
    this.#forgetSocket();
  }

  get #isOver(): boolean {
    return this.#parts.requests.signal.aborted;
  }

  #open(socket: WebSocket, ticket: string): void {
    this.#socket = socket;
    const timer = setTimeout(() => this.#end(socket), authenticationPatience);
    const isCurrent = () => this.#socket === socket;
    socket.addEventListener("open", () => {
      if (isCurrent()) this.#send({ type: "session.authenticate", ticket });
    });
    const handle = async (data: unknown) => {
      if (!isCurrent()) return;
      try {
        const told: unknown = JSON.parse(String(data));
        const { success, data: message } = serverMessage.safeParse(told);
        if (message?.type === "session.authenticated") clearTimeout(timer);
        await (success ? this.#receive(message) : this.#passOver(told));
      } catch (error) {
        if (!isCurrent()) return;
        this.#parts.changes.report("stream", error);
        this.#end(socket, unusableFrame);
      }
    };
    // One after the other: each event builds on the one before.
    let handled = Promise.resolve();
    socket.addEventListener("message", ({ data }) => {
      if (isCurrent()) this.#stopExpecting();
      handled = handled.then(() => handle(data));
    });
    socket.addEventListener("close", ({ code }) => {
      clearTimeout(timer);
      if (isCurrent()) this.#closed(code);
    });
  }

  /** A socket may take a minute to close when nobody is there any more; we don't wait for that. */
  #end(socket: WebSocket, { code, reason }: { code?: number; reason?: string } = {}): void {
    socket.close(code, reason);
    if (this.#socket === socket) this.#closed(code);
  }

  #closed(code?: number): void {
    this.#forgetSocket();
    if (code === idleCode) this.#isIdle = true;
    else this.#reconnectLater();
  }

  #stopExpecting(): void {
    clearTimeout(this.#newsTimer);
    this.#newsTimer = undefined;
  }

  #forgetSocket(): void {
    this.#stopExpecting();
    this.#socket = undefined;
    this.#isConnected = false;
    for (const { timer } of this.#gaps.values()) clearTimeout(timer);
    this.#gaps.clear();
  }

  #reconnectLater(): void {
    if (this.#isOver || !this.#parts.requests.isOnline || this.#reconnecting) return;
    const delay = reconnectDelay(this.#attempt);
    this.#attempt += 1;
    this.#reconnecting = setTimeout(() => {
      this.#reconnecting = undefined;
      this.#parts.comeOnline();
    }, delay);
  }

  async #receive(message: ServerMessage): Promise<void> {
    const { changes, refreshIndex } = this.#parts;
    if (message.type === "session.authenticated") return this.#authenticated();
    if (!this.#isConnected) throw new Error("Unexpected pre-authentication frame");
    switch (message.type) {
      case "session.event":
        return this.#receiveEvent(message);
      case "session.snapshot":
        return this.#receiveSnapshot(message.snapshot);
      case "workspace.changed":
        // What streams in doesn't wait for the list, and a list that can't be read is tried again.
        refreshIndex()
          .catch(() => {})
          .finally(() => changes.emit({ type: "workspace" }));
        this.#watchBegun().catch(() => {});
        return undefined;
      case "session.error":
        return this.#receiveError(message);
      default:
        return changes.emit({ type: "attention", message });
    }
  }

  /** What only a newer program understands costs the chat that it is about, never the stream. */
  async #passOver(told: unknown): Promise<void> {
    const { type, chatId, seq } = isRecord(told) ? told : {};
    if (typeof type !== "string") throw new Error("Unreadable frame");
    if (typeof chatId !== "string" || !this.#watched.has(chatId)) return;
    if (type === "session.event" && typeof seq === "number") {
      this.#mistrusted.add(chatId);
      await this.#askForMissing(chatId, seq);
    }
    // The whole chat can't be read either. It stays as it is known until somebody opens it again.
    if (type === "session.snapshot") this.unwatch(chatId);
  }

  /**
   * Another window may have brought them to the service, whose times they have now. It is asked itself:
   * its news come before that window has written down that the chat needn't wait any more.
   */
  async #watchBegun(): Promise<void> {
    for (const chatId of this.#unborn) {
      if (this.#watched.has(chatId)) continue;
      this.#mistrusted.add(chatId);
      this.#watched.add(chatId);
      await this.#subscribe(chatId);
    }
  }

  async #authenticated(): Promise<void> {
    if (this.#isConnected) return;
    const { changes, refreshIndex } = this.#parts;
    this.#isConnected = true;
    this.#attempt = 0;
    if (this.#presence) this.#send({ type: "device.presence", presence: this.#presence });
    await Promise.all([...this.#watched].map((chatId) => this.#subscribe(chatId)));
    await this.#watchBegun();
    changes.recover("stream");
    // Nobody has told what changed before, not even between the page's first requests and now.
    changes.emit({ type: this.#wasConnected ? "reconnected" : "workspace" });
    refreshIndex().catch(() => {});
    this.#wasConnected = true;
  }

  /** The service goes on after the newest event that is known here, or sends the whole chat. */
  async #subscribe(chatId: string): Promise<void> {
    if (!this.#isConnected) return;
    const { documents } = this.#parts;
    const held = this.#mistrusted.has(chatId) ? wholeChat : await documents.held(chatId);
    const afterSeq = held?.seq ?? 0;
    if (!this.#watched.has(chatId)) return;
    this.#askedAfter.set(chatId, afterSeq);
    this.#send({ type: "session.subscribe", chatId, afterSeq });
  }

  async #receiveEvent(frame: SessionFrame): Promise<void> {
    const { chatId, seq, event } = frame;
    if (!this.#watched.has(chatId)) return;
    const { documents } = this.#parts;
    const held = documents.live(chatId) ?? (await documents.held(chatId));
    if (held && seq <= held.seq) return;
    try {
      if (!held || seq > held.seq + 1) await this.#askForMissing(chatId, seq);
      else documents.advance(applySessionEvent(held, frame), event);
    } catch (error) {
      this.#mistrusted.add(chatId);
      throw error;
    }
  }

  async #receiveSnapshot(snapshot: SessionDocument): Promise<void> {
    const { id } = snapshot.chat;
    if (!this.#watched.has(id)) return;
    this.#unborn.delete(id);
    // A chat that was deleted and made again counts from the beginning.
    const isNewChat = snapshot.seq < (this.#askedAfter.get(id) ?? 0);
    if (isNewChat) await this.#parts.documents.replace(snapshot);
    else await this.#parts.documents.accept(snapshot);
    this.#askedAfter.delete(id);
    this.#mistrusted.delete(id);
  }

  /** What is on its way already also has the gap, and must not make the service send all again. */
  async #askForMissing(chatId: string, seen: number): Promise<void> {
    const gap = this.#gaps.get(chatId);
    if (gap) {
      gap.seen = seen;
      return;
    }
    const timer = setTimeout(() => {
      const newest = this.#gaps.get(chatId)?.seen ?? 0;
      this.#gaps.delete(chatId);
      const heldSeq = this.#parts.documents.live(chatId)?.seq ?? 0;
      const isWanted = this.#watched.has(chatId) && newest > heldSeq;
      if (isWanted) void this.#askForMissing(chatId, newest);
    }, gapPause);
    this.#gaps.set(chatId, { seen, timer });
    await this.#subscribe(chatId);
  }

  #receiveError({ chatId, code }: Extract<ServerMessage, { type: "session.error" }>): void {
    if (chatId && (code === "forbidden" || code === "not_found")) {
      this.#watched.delete(chatId);
      if (this.#unborn.has(chatId)) return;
      if (code === "not_found") {
        this.#parts.documents.evictLive(chatId);
        return;
      }
    }
    this.#parts.changes.report("stream", new StreamError(code));
  }

  /** What can't be sent now is said again after the next authentication. */
  #send(message: ClientMessage): void {
    const isAllowed = this.#isConnected || message.type === "session.authenticate";
    if (!isAllowed || this.#socket?.readyState !== WebSocket.OPEN) return;
    this.#socket.send(JSON.stringify(clientMessage.parse(message)));
  }
}

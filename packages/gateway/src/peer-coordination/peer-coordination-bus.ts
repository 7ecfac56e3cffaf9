import { randomUUID } from "node:crypto";
import { ChatWaits, type WaitCallbacks } from "./chat-waits.ts";
import { PeerError } from "./peer-error.ts";
import type { PeerMessage } from "./peer-message.ts";
import { mayDoMore, type PeerSession } from "./peer-session.ts";
import { peerToolSchemas, type PeerToolArguments, readArguments } from "./peer-tools.ts";

/** The turn whose agent calls a tool. */
export interface PeerOrigin {
  uid: string;
  chatId: string;
  turnId: string;
  /** The chat is one with an assistant of the user's. */
  assistant: boolean;
  /** The chat's owner began the turn. */
  ownerInitiated: boolean;
  /** The turn works on what strangers wrote, so other chats must not hear from it. */
  tainted: boolean;
  /** The turn may change nothing. */
  readOnly: boolean;
}

export type PeerMessageArguments = PeerToolArguments<"send_message_to_chat">;

/** What the bus knows and does of chats. All of it fails for a chat that isn't the account's own. */
export interface PeerCallbacks extends WaitCallbacks {
  list: (uid: string) => Promise<PeerSession[]>;
  /** Asks the user. The scope is "project:" and its id, or names the two chats. */
  consent: (
    origin: PeerOrigin,
    target: PeerSession,
    message: string,
    scope: string,
    signal: AbortSignal,
  ) => Promise<boolean>;
  deliver: (
    origin: PeerOrigin,
    target: PeerSession,
    args: PeerMessageArguments,
    message: PeerMessage,
  ) => Promise<Record<string, unknown>>;
}

const listedSessions = 30;

/** Serves the tools with which the agent of one chat reads, writes to and waits for others of its user. */
export class PeerCoordinationBus {
  readonly #callbacks: PeerCallbacks;
  readonly #waits: ChatWaits;
  /** By turn and scope: what the user answered, or is about to. */
  readonly #consents = new Map<string, Map<string, Promise<boolean>>>();

  constructor(callbacks: PeerCallbacks) {
    this.#callbacks = callbacks;
    this.#waits = new ChatWaits(callbacks);
  }

  async call(
    origin: PeerOrigin,
    tool: string,
    args: unknown,
    signal: AbortSignal,
  ): Promise<Record<string, unknown>> {
    switch (tool) {
      case "list_peer_sessions":
        return this.#list(origin, readArguments(peerToolSchemas[tool], args));
      case "read_peer_chat":
        return this.#read(origin, readArguments(peerToolSchemas[tool], args));
      case "send_message_to_chat":
        return this.#send(origin, readArguments(peerToolSchemas[tool], args), signal);
      case "wait_for_chats":
        return this.#wait(origin, readArguments(peerToolSchemas[tool], args), signal);
      default:
        throw new PeerError(404, "peer_unknown_tool");
    }
  }

  /** What the user allowed held for this turn. */
  endTurn(uid: string, chatId: string, turnId: string): void {
    this.#consents.delete(turnKey({ uid, chatId, turnId }));
  }

  async #list(
    { uid, chatId }: PeerOrigin,
    { query = "" }: PeerToolArguments<"list_peer_sessions">,
  ) {
    const words = query.toLowerCase().split(/\s+/);
    const sessions = (await this.#callbacks.list(uid))
      .filter((session) => session.chatId !== chatId && matches(session, words))
      .toSorted((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt));
    return { sessions: sessions.slice(0, listedSessions).map(withoutMessages) };
  }

  async #read({ uid }: PeerOrigin, { chatId }: PeerToolArguments<"read_peer_chat">) {
    return { ...(await this.#callbacks.read(uid, chatId)) };
  }

  async #send(origin: PeerOrigin, args: PeerMessageArguments, signal: AbortSignal) {
    if (origin.readOnly || origin.tainted) throw new PeerError(403, "peer_read_only");
    if (args.chatId === origin.chatId) throw new PeerError(400, "peer_same_chat");
    const { read, deliver } = this.#callbacks;
    const [sender, target] = await Promise.all([
      read(origin.uid, origin.chatId),
      read(origin.uid, args.chatId),
    ]);
    if (!(await this.#isAllowed(origin, sender, target, args.message, signal))) {
      throw new PeerError(403, "peer_declined");
    }
    signal.throwIfAborted();
    return deliver(origin, target, args, {
      id: randomUUID(),
      fromChatId: sender.chatId,
      fromTitle: sender.title,
      fromAgent: sender.agent,
      message: args.message,
      ...(args.wake && { wake: true }),
    });
  }

  /** Asks the user once a turn for everything that one answer covers, and for each order to a chat that may do more. */
  async #isAllowed(
    origin: PeerOrigin,
    sender: PeerSession,
    target: PeerSession,
    message: string,
    signal: AbortSignal,
  ): Promise<boolean> {
    const isOneProject = sender.projectId && sender.projectId === target.projectId;
    const scope = isOneProject
      ? `project:${sender.projectId}`
      : `chats:${sender.chatId},${target.chatId}`;
    const ask = () => this.#callbacks.consent(origin, target, message, scope, signal);
    if (mayDoMore(target, sender)) return ask();
    const key = turnKey(origin);
    const answers = this.#consents.get(key) ?? new Map<string, Promise<boolean>>();
    this.#consents.set(key, answers);
    const known = answers.get(scope);
    if (known) return known;
    const answer = ask();
    answers.set(scope, answer);
    try {
      const isAllowed = await answer;
      signal.throwIfAborted();
      return isAllowed;
    } catch (error) {
      // A question that was withdrawn, or couldn't be asked, has no answer.
      answers.delete(scope);
      throw error;
    }
  }

  async #wait(
    { uid, chatId }: PeerOrigin,
    { chatIds, timeoutSeconds }: PeerToolArguments<"wait_for_chats">,
    signal: AbortSignal,
  ) {
    const wait = { uid, chatId, chatIds, timeoutMs: timeoutSeconds * 1000 };
    const { status, sessions } = await this.#waits.wait(wait, signal);
    return { status, sessions: sessions.map(withoutMessages) };
  }
}

function matches({ title, latestConclusion = "" }: PeerSession, words: readonly string[]): boolean {
  const text = `${title}\n${latestConclusion}`.toLowerCase();
  return words.every((word) => text.includes(word));
}

function withoutMessages(session: PeerSession) {
  return { ...session, messages: undefined };
}

function turnKey({ uid, chatId, turnId }: Pick<PeerOrigin, "uid" | "chatId" | "turnId">): string {
  return JSON.stringify([uid, chatId, turnId]);
}

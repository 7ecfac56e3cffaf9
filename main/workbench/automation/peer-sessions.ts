import { join } from "node:path";
import {
  PeerCoordinationBus,
  type PeerMessageArguments,
  type PeerOrigin,
} from "@zundra/gateway/peer-coordination/peer-coordination-bus";
import { PeerError } from "@zundra/gateway/peer-coordination/peer-error";
import { type PeerMessage, peerMessageText } from "@zundra/gateway/peer-coordination/peer-message";
import {
  listedPeerSession,
  peerBusy,
  type PeerSession,
  peerSession,
} from "@zundra/gateway/peer-coordination/peer-session";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { type Clock, systemClock } from "@zundra/system/clock";
import { noMail, type PeerMail } from "../contracts/peer-mail.ts";
import { mayOnlyLook } from "../permissions/decide.ts";
import { PeerMailboxes } from "./peer-mailboxes.ts";
import { localUid, PeerOwners } from "./peer-owners.ts";

const maximumWaiting = 100;

/** What the owner of the chats knows and does for their coordination. */
export interface PeerHost {
  /** The folder of `peer-owners.json` and the mailboxes. */
  root: string;
  store: {
    open: (chatId: string) => Promise<ChatRecord>;
    summaries: (includeArchived: boolean) => ChatSummary[];
  };
  /** The signed-in account, or "local". */
  uid: () => string;
  subscribe: (listener: (event: WorkbenchEvent) => void) => () => void;
  /** Records a changed chat at once. Its place in the list stays. */
  changed: (chat: ChatRecord) => void;
  interrupt?: (chatId: string) => Promise<unknown>;
  steer?: (chatId: string, text: string) => Promise<unknown>;
  /** `isFirst`: nothing else was waiting. */
  mailArrived: (chat: ChatRecord, isFirst: boolean) => void;
  /** Starts a turn with the text, or queues it. The chat shows `displayText` as the user's message. */
  wake: (chatId: string, text: string, displayText: string) => Promise<unknown>;
  /** Asks the user. */
  consent: (
    chatId: string,
    turnId: string,
    target: PeerSession,
    message: string,
    scope: string,
    signal: AbortSignal,
  ) => Promise<boolean>;
  /** Told of files that can't be read and were left as they are. */
  onProblem: (error: unknown) => void;
  clock?: Clock;
}

/**
 * Lets the chats of one account on this device coordinate. Messages wait in a mailbox until the chat begins
 * a turn, its agent has ended a step, or, for one that asks for it, until the chat is free.
 */
export class LocalPeerSessions {
  readonly bus: PeerCoordinationBus;
  readonly #host: PeerHost;
  readonly #owners: PeerOwners;
  readonly #mailboxes: PeerMailboxes;
  #isActive: boolean;
  /** Mailboxes whose messages are being delivered. */
  readonly #delivering = new Set<string>();

  constructor(host: PeerHost) {
    this.#host = host;
    this.#owners = new PeerOwners(join(host.root, "peer-owners.json"), host.onProblem);
    this.#mailboxes = new PeerMailboxes(join(host.root, "peer-mailbox"), host.onProblem);
    this.#isActive = this.#mailboxes.exist;
    this.#owners.claim(host.uid());
    this.bus = this.#makeBus(host.clock ?? systemClock);
  }

  /** Notes whose chat this is. */
  register(chat: Pick<ChatRecord, "id">): void {
    this.#owners.register(this.#host.uid(), [chat.id]);
  }

  /** Runs one of the tools for the agent of a turn. */
  async call(
    chatId: string,
    turnId: string,
    tool: string,
    args: unknown,
    signal: AbortSignal,
  ): Promise<Record<string, unknown>> {
    this.#isActive = true;
    const { store } = this.#host;
    const uid = this.#host.uid();
    const chats = uid === localUid ? store.summaries(true).map(({ id }) => id) : [];
    this.#owners.register(uid, [chatId, ...chats]);
    const turn = (await store.open(chatId)).turns.at(-1);
    const origin: PeerOrigin = {
      uid,
      chatId,
      turnId,
      assistant: false,
      ownerInitiated: true,
      tainted: false,
      readOnly: turn !== undefined && mayOnlyLook(turn),
    };
    return this.bus.call(origin, tool, args, signal);
  }

  messages(uid: string, chatId: string): PeerMessage[] {
    return this.#mailboxes.read(uid, chatId);
  }

  /** Whether messages wait. Those in a mailbox that can't be read hold up no chat. */
  has(uid: string, chatId: string): boolean {
    if (!this.#isActive) return false;
    try {
      return this.#mailboxes.count(uid, chatId) > 0;
    } catch (error) {
      this.#host.onProblem(error);
      return false;
    }
  }

  /** What `take` would give now. */
  peek(uid: string, chatId: string, atStart = false): string {
    return textOf(this.#due(uid, chatId, atStart));
  }

  take(uid: string, chatId: string, atStart = false): string {
    return this.takeMail(uid, chatId, atStart).text;
  }

  /** Empties the mailbox at the start of a turn; later on, messages that want a turn of their own stay. */
  takeMail(uid: string, chatId: string, atStart = false): PeerMail {
    const taken = this.#due(uid, chatId, atStart);
    if (taken.length === 0) return noMail;
    this.#drop(uid, chatId, taken);
    return {
      text: textOf(taken),
      putBack: () => {
        const others = without(taken, this.messages(uid, chatId));
        this.#mailboxes.write(uid, chatId, [...taken, ...others]);
      },
    };
  }

  /** Delivers what waits for the end of a step. Messages stay in the mailbox until `deliver` is done. */
  async boundary(
    uid: string,
    chatId: string,
    deliver: (text: string) => Promise<unknown>,
  ): Promise<void> {
    if (!this.#isActive) return;
    await this.#deliver(uid, chatId, isForBoundary, (messages) => deliver(textOf(messages)));
  }

  /** Gives the chat a turn for everything that waits. */
  async wake(uid: string, chatId: string): Promise<void> {
    await this.#deliver(
      uid,
      chatId,
      () => true,
      (messages) => {
        const shown = messages
          .map(({ fromTitle, message }) => `${fromTitle}: ${message}`)
          .join("\n");
        return this.#host.wake(chatId, textOf(messages), shown);
      },
    );
  }

  /** The chat has ended a turn. */
  async complete(chat: ChatRecord): Promise<void> {
    const uid = this.#host.uid();
    if (!this.has(uid, chat.id) || peerBusy(chat)) return;
    if (this.messages(uid, chat.id).some(({ wake }) => wake)) await this.wake(uid, chat.id);
  }

  #due(uid: string, chatId: string, atStart: boolean): PeerMessage[] {
    if (!this.#isActive || this.#delivering.has(mailboxKey(uid, chatId))) return [];
    this.#requireCurrent(uid);
    if (!this.has(uid, chatId)) return [];
    const messages = this.messages(uid, chatId);
    return atStart ? messages : messages.filter(isForBoundary);
  }

  async #deliver(
    uid: string,
    chatId: string,
    isWanted: (message: PeerMessage) => boolean,
    deliver: (messages: PeerMessage[]) => Promise<unknown>,
  ): Promise<void> {
    const key = mailboxKey(uid, chatId);
    if (this.#delivering.has(key)) return;
    this.#delivering.add(key);
    try {
      const messages = this.messages(uid, chatId).filter(isWanted);
      if (messages.length === 0) return;
      await deliver(messages);
      this.#drop(uid, chatId, messages);
    } finally {
      this.#delivering.delete(key);
    }
  }

  /** What arrived in the meantime stays. */
  #drop(uid: string, chatId: string, messages: readonly PeerMessage[]): void {
    this.#mailboxes.write(uid, chatId, without(messages, this.messages(uid, chatId)));
  }

  #makeBus({ after }: Clock): PeerCoordinationBus {
    const { store, uid, subscribe, consent } = this.#host;
    return new PeerCoordinationBus({
      after,
      read: (account, chatId) => this.#read(account, chatId),
      list: async (account) => {
        this.#requireCurrent(account);
        const owned = store.summaries(true).filter(({ id }) => this.#owners.owns(account, id));
        return owned.map(listedPeerSession);
      },
      subscribe: (account, listener) =>
        subscribe((event) => {
          const isNews = event.type === "chat-updated" || event.type === "chat-deleted";
          if (isNews && account === uid()) listener(event.chatId);
        }),
      consent: ({ chatId, turnId }, ...asked) => consent(chatId, turnId, ...asked),
      deliver: async ({ uid: account }, target, args, message) => {
        const status = await this.#send(account, target, args, message);
        return { status, chatId: target.chatId, title: target.title };
      },
    });
  }

  async #read(uid: string, chatId: string): Promise<PeerSession> {
    this.#requireOwned(uid, chatId);
    try {
      return peerSession(await this.#host.store.open(chatId));
    } catch {
      throw forbidden();
    }
  }

  async #send(
    uid: string,
    { chatId, agent }: PeerSession,
    { delivery }: PeerMessageArguments,
    message: PeerMessage,
  ): Promise<string> {
    // The user may have taken long to allow this, and somebody else have signed in since.
    this.#requireOwned(uid, chatId);
    const { interrupt, steer } = this.#host;
    if (delivery === "interrupt") {
      if (!interrupt) throw new PeerError(409, "peer_control_unavailable");
      await interrupt(chatId);
      return "interrupted";
    }
    if (delivery !== "steer") return this.#post(uid, chatId, message, "queued_for_tool_boundary");
    if (agent === "claude" || !steer) {
      return this.#post(uid, chatId, { ...message, wake: true }, "queued_after_current_turn");
    }
    await steer(chatId, peerMessageText([message]));
    return "steered";
  }

  /** Puts a message into the mailbox. `whenBusy` tells what becomes of it in a chat that works. */
  async #post(
    uid: string,
    chatId: string,
    message: PeerMessage,
    whenBusy: string,
  ): Promise<string> {
    const { store, changed, mailArrived } = this.#host;
    const chat = await store.open(chatId);
    const waiting = this.messages(uid, chatId);
    if (waiting.length >= maximumWaiting) throw new PeerError(429, "peer_mailbox_full");
    this.#mailboxes.write(uid, chatId, [...waiting, message]);
    mailArrived(chat, waiting.length === 0);
    const turn = chat.turns.at(-1);
    if (turn) {
      turn.items.push(receipt(message));
      changed(chat);
    }
    if (peerBusy(chat)) return whenBusy;
    if (!message.wake) return "noted";
    await this.wake(uid, chatId);
    return "started";
  }

  #requireCurrent(uid: string): void {
    if (uid !== this.#host.uid()) throw forbidden();
  }

  #requireOwned(uid: string, chatId: string): void {
    this.#requireCurrent(uid);
    if (!this.#owners.owns(uid, chatId)) throw forbidden();
  }
}

function forbidden(): PeerError {
  return new PeerError(403, "peer_forbidden");
}

function mailboxKey(uid: string, chatId: string): string {
  return `${uid}:${chatId}`;
}

function isForBoundary({ wake }: PeerMessage): boolean {
  return !wake;
}

function textOf(messages: readonly PeerMessage[]): string {
  return messages.length > 0 ? peerMessageText(messages) : "";
}

function without(unwanted: readonly PeerMessage[], messages: readonly PeerMessage[]) {
  const ids = new Set(unwanted.map(({ id }) => id));
  return messages.filter(({ id }) => !ids.has(id));
}

/** What the chat's transcript shows. */
function receipt({ id, fromChatId, fromTitle, fromAgent, message }: PeerMessage): TurnItem {
  const type = "peerMessage";
  return { id, type, status: "completed", fromChatId, fromTitle, fromAgent, text: message };
}

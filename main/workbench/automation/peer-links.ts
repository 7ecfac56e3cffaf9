import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnItem } from "@zundra/protocol/records/turn";
import type { ChatQueue } from "../chats/chat-queue.ts";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { LiveTurn } from "../turns/live-turn.ts";
import type { Requests } from "../turns/requests.ts";
import type { Steering } from "../turns/steering.ts";
import type { TurnEnd } from "../turns/turn-ends.ts";
import type { Turns } from "../turns/turns.ts";
import { localUid } from "./peer-owners.ts";
import { LocalPeerSessions, type PeerHost } from "./peer-sessions.ts";
import { noMail, type PeerMail } from "../contracts/peer-mail.ts";

/** After these an agent can be told something new. */
const stepTypes = new Set([
  "fileChange",
  "commandExecution",
  "dynamicToolCall",
  "mcpToolCall",
  "backgroundTask",
]);

export interface PeerLinksOptions extends Pick<PeerHost, "root" | "subscribe" | "onProblem"> {
  /** The signed-in account. */
  uid: () => string | undefined;
  /** Where the chats belong to the cloud, others write to them there. */
  takeCloudMail?: (() => Promise<PeerMail>) | undefined;
  store: ChatStore;
  reports: ChatReports;
  requests: Requests;
  turns: Turns;
  steering: Steering;
  queue: ChatQueue;
  emit: (event: WorkbenchEvent) => void;
}

/** Lets the chats of one user write to each other: between turns, and between the steps of a running one. */
export class PeerLinks {
  readonly sessions: LocalPeerSessions;
  readonly #options: PeerLinksOptions;

  constructor(options: PeerLinksOptions) {
    this.#options = options;
    const { root, store, reports, steering, subscribe, onProblem } = options;
    this.sessions = new LocalPeerSessions({
      root,
      store,
      uid: this.#uid,
      subscribe,
      changed: (chat) => reports.happened(chat, chat.turns.at(-1)),
      interrupt: (chatId) => steering.interrupt(chatId),
      steer: (chatId, text) => steering.steer(chatId, text),
      // Each step of a turn looks into the mailbox when it is done.
      mailArrived: () => undefined,
      wake: this.#wake,
      consent: this.#consent,
      onProblem,
    });
  }

  /** What waits for the chat's next turn. */
  takeMail(chat: ChatRecord): PeerMail {
    try {
      this.sessions.register(chat);
      return this.sessions.takeMail(this.#uid(), chat.id, true);
    } catch (error) {
      // The user's own message doesn't wait for it.
      this.#options.onProblem(error);
      return noMail;
    }
  }

  /** What the running turn's agent is to hear now. It is taken out of the mailbox. */
  boundaryMail(chatId: string, turnId: string): PeerMail {
    const isRunning = this.#options.turns.running(chatId)?.turn.id === turnId;
    return isRunning ? this.sessions.takeMail(this.#uid(), chatId) : noMail;
  }

  /** An item of a running turn is new or has changed. */
  readonly itemChanged = ({ chat, runtime, outcome }: LiveTurn, item: TurnItem): void => {
    const isStep = item.status === "completed" || item.status === "failed";
    if (!isStep || !stepTypes.has(item.type) || !runtime.steer || outcome) return;
    const uid = this.#uid();
    const { takeCloudMail } = this.#options;
    if (chat.status !== "running" || !(takeCloudMail || this.sessions.has(uid, chat.id))) return;
    const deliver = async (text: string) => runtime.steer?.(chat.id, text);
    const brought = takeCloudMail
      ? bring(takeCloudMail, deliver)
      : this.sessions.boundary(uid, chat.id, deliver);
    brought.catch(() => this.#report(chat.id));
  };

  readonly turnEnded = ({ chat, turn }: TurnEnd): void => {
    this.sessions.bus.endTurn(this.#uid(), chat.id, turn.id);
    // The queue goes first.
    setImmediate(() => {
      this.sessions.complete(chat).catch(() => this.#report(chat.id));
    });
  };

  readonly #uid = () => this.#options.uid() ?? localUid;

  readonly #wake: PeerHost["wake"] = async (chatId, text, displayText) => {
    const { turns, queue } = this.#options;
    if (turns.isBusy(chatId)) queue.enqueueForDelivery({ chatId, text, displayText });
    else await turns.send(chatId, { text, displayText });
  };

  readonly #consent: PeerHost["consent"] = async (
    chatId,
    turnId,
    target,
    message,
    scope,
    signal,
  ) => {
    const { store, requests } = this.#options;
    const chat = await store.open(chatId);
    const turn = chat.turns.find(({ id }) => id === turnId);
    if (!turn) return false;
    const question = {
      method: "peer/coordination/requestApproval",
      params: { targetChatId: target.chatId, targetTitle: target.title, scope },
      deed: { kind: "writeToChat" as const },
      peer: { message, permission: target.permission },
      receipt: (decision: "accept" | "decline", requestId: string): TurnItem => ({
        id: `peer-consent-${requestId}`,
        type: "peerConsent",
        status: "completed",
        targetTitle: target.title,
        scope,
        decision,
      }),
    };
    return (await requests.ask(chat, turn, question, signal)) === "accept";
  };

  #report(chatId: string): void {
    this.#options.emit({ type: "queue-problem", chatId });
  }
}

async function bring(
  take: () => Promise<PeerMail>,
  deliver: (text: string) => Promise<unknown>,
): Promise<void> {
  const mail = await take();
  try {
    if (mail.text) await deliver(mail.text);
  } catch (error) {
    mail.putBack();
    throw error;
  }
}

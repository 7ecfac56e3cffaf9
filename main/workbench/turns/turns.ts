import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { UserError } from "@zundra/protocol/user-error";
import { isCancellation } from "@zundra/system/limits";
import { SignInRequiredError } from "../accounts/sign-in-required.ts";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import { closedFor } from "../inference-gate.ts";
import type { LiveTurn, TurnOutcome } from "./live-turn.ts";
import { ChatBusyError } from "./chat-busy-error.ts";
import { checkMessageId, fingerprintOf, type TurnMessage } from "./message.ts";
import type { RuntimeEvent } from "../contracts/runtime-contract.ts";
import { RuntimeEvents } from "./runtime-events.ts";
import { type TurnEnd, TurnEnds } from "./turn-ends.ts";
import { type AcceptedTurn, type OwnWork, TurnStart } from "./turn-start.ts";
import type { TurnSurroundings } from "./turn-surroundings.ts";
import { noteUsage } from "./turn-usage.ts";

/** What a message came to. */
export interface SentTurn {
  chat: ChatRecord;
  turn: TurnRecord;
}

type LateUsage = Extract<RuntimeEvent, { type: "usage" }>;

/** A start from its first moment on. */
interface Launch {
  /** Before there was a turn that could be stopped. */
  isStopped: boolean;
  /** Everything was stopped before there was a turn. */
  isRefused: boolean;
  ended: Promise<unknown>;
}

interface Submission {
  fingerprint: string;
  result: Promise<SentTurn>;
}

/** Takes messages, and has each answered by one turn of the chat's agent. Every turn that began ends. */
export class Turns {
  readonly #around: TurnSurroundings;
  readonly #start: TurnStart;
  readonly #ends: TurnEnds;
  readonly #events: RuntimeEvents;
  /** One a chat. */
  readonly #live = new Map<string, LiveTurn>();
  /** Chats whose next turn is being started. */
  readonly #launching = new Map<string, Launch>();
  /** Chats that belong to one piece of work alone, until it is done. */
  readonly #held = new Map<string, Promise<unknown>>();
  /** By chat and message id: those that are on their way. */
  readonly #submissions = new Map<string, Submission>();
  readonly #idleListeners: ((chatId: string) => void)[] = [];
  #closed = 0;

  constructor(surroundings: TurnSurroundings) {
    this.#around = surroundings;
    this.#start = new TurnStart(surroundings);
    this.#ends = new TurnEnds(surroundings);
    this.#events = new RuntimeEvents({
      around: surroundings,
      running: (chatId) => this.#live.get(chatId),
      end: (live, outcome) => void this.#end(live, outcome),
      hearLateUsage: (event) => this.#hearLateUsage(event),
    });
  }

  /** Called when a turn has ended and its chat is free, in the order of adding. */
  onEnded(listener: (end: TurnEnd) => void): void {
    this.#ends.listen(listener);
  }

  /** Called when a chat may take a message again, also without a turn. */
  onIdle(listener: (chatId: string) => void): void {
    this.#idleListeners.push(listener);
  }

  /**
   * What everybody means by a busy chat: from the check of a message until its turn's files are on record, and while
   * somebody keeps the chat. Fails for one that isn't there.
   */
  readonly isBusy = (chatId: string): boolean => {
    if (!this.#around.store.summary(chatId)) throw new UserError("error.chatNotFound");
    return this.#launching.has(chatId) || this.#held.has(chatId) || this.#live.has(chatId);
  };

  get isAnyBusy(): boolean {
    return this.#launching.size + this.#held.size + this.#live.size > 0;
  }

  /** Has Zundra's own agent start before there is a message for it. Nobody hears of a failure: the next turn tells. */
  async warmChat(chatId: string): Promise<void> {
    const { store, account, paying, agents } = this.#around;
    const chat = store.summary(chatId);
    const isOurs = chat && !chat.remoteWorkspace && !isNativeAgent(chat);
    if (!isOurs || this.isBusy(chatId) || account.authorize?.() === false) return;
    if (paying.getKey())
      await agents
        .runtimeFor(chat)
        .warm?.()
        .catch(() => undefined);
  }

  /** The turn that runs in the chat. */
  running(chatId: string): LiveTurn | undefined {
    return this.#live.get(chatId);
  }

  /** Settles when no turn is being started in the chat any more: it has begun, or it never will. */
  async begun(chatId: string): Promise<void> {
    await this.#launching.get(chatId)?.ended;
  }

  /**
   * Settles when the agent has begun. A message that was sent before under the same id is not sent again. A start
   * that was stopped is no failure.
   */
  async send(chatId: string, message: TurnMessage): Promise<SentTurn> {
    const { clientMessageId } = message;
    this.#requireAccount();
    if (clientMessageId === undefined) return this.#launchFree(chatId, message);
    checkMessageId(clientMessageId);
    const key = `${chatId}/${clientMessageId}`;
    const fingerprint = fingerprintOf(message);
    const known = this.#submissions.get(key);
    if (known) return checkSame(known.fingerprint, fingerprint) ?? known.result;
    const result = this.#submit(chatId, message, fingerprint);
    this.#submissions.set(key, { fingerprint, result });
    try {
      return await result;
    } finally {
      this.#submissions.delete(key);
    }
  }

  /** Whether a message with this id, from a page or from the queue, has become a turn; or a turn itself is there. */
  async submissionStatus(chatId: string, messageId: string): Promise<"accepted" | "absent"> {
    this.#requireAccount();
    checkMessageId(messageId);
    const { turns } = await this.#around.store.open(chatId);
    return turns.some((turn) => [turn.clientMessageId, turn.queueId, turn.id].includes(messageId))
      ? "accepted"
      : "absent";
  }

  /** Fails with a sentence when the message could not be sent even if the chat were free. */
  checkSendable(chat: ChatRecord, message: TurnMessage): void {
    this.#start.check(chat, message);
  }

  /** Has the agent work on the chat itself. */
  work(chatId: string, work: OwnWork): Promise<SentTurn> {
    return this.#launchWith(chatId, (chat) => this.#start.acceptOwnWork(chat, work), work);
  }

  /**
   * Settles when the chat's turn has ended, with all that it started. Fails only when the turn goes on.
   * `makesRoom`: a message takes its place.
   */
  async stop(chatId: string, { makesRoom = false } = {}): Promise<void> {
    const launch = this.#launching.get(chatId);
    const live = this.#live.get(chatId);
    if (live) await this.#stop(live, makesRoom);
    else if (launch) launch.isStopped = true;
    // Whoever sent the message is still being told.
    await launch?.ended;
  }

  async #stop(live: LiveTurn, makesRoom: boolean): Promise<void> {
    live.makesRoom ||= makesRoom;
    live.giveUp();
    this.#around.tools?.leaveWindows(live.chat.id, live.turn.id);
    if (live.isWithAgent && !live.outcome) await live.runtime.cancel(live.chat.id);
    // An agent that has nothing more to say may have forgotten to say so.
    await this.#end(live, { status: "interrupted" });
  }

  /**
   * Keeps the chat for `work`: only the function that it gets can send a message meanwhile. Waits for others who
   * keep the chat.
   */
  async hold<Result>(
    chatId: string,
    work: (send: (message: TurnMessage) => Promise<SentTurn>) => Promise<Result>,
  ): Promise<Result> {
    const before = this.#held.get(chatId);
    const result = Promise.resolve(before).then(() =>
      work((message) => this.#launch(chatId, message)),
    );
    const end = result.then(
      () => undefined,
      () => undefined,
    );
    this.#held.set(chatId, end);
    try {
      return await result;
    } finally {
      if (this.#held.get(chatId) === end) {
        this.#held.delete(chatId);
        this.#tellIdle(chatId);
      }
    }
  }

  isHeld(chatId: string): boolean {
    return this.#held.has(chatId);
  }

  /** Stops the turns that are meant, as far as their agents can. Never fails. */
  async stopAll(isMeant: (turn: TurnRecord) => boolean): Promise<void> {
    const live = [...this.#live.values()].filter(({ turn }) => isMeant(turn));
    await Promise.allSettled(live.map(({ chat }) => this.stop(chat.id)));
  }

  /** Those that are stopped from now on are so because the program is closed. */
  noteEndOfProgram(): void {
    for (const { turn } of this.#live.values()) turn.endedWithProgram = true;
  }

  /** Ends the turns whose agents are gone. */
  async abandon(isMeant: (turn: TurnRecord) => boolean): Promise<void> {
    const live = [...this.#live.values()].filter(({ turn }) => isMeant(turn));
    await Promise.all(live.map((left) => this.#end(left, { status: "interrupted" })));
  }

  /** Agents that work for others, too, are let go of. */
  leaveAgents(): void {
    this.#events.stop();
  }

  /** Lets no turn begin until the function that comes back is called. */
  close(): () => void {
    this.#closed += 1;
    for (const launch of this.#launching.values()) launch.isRefused = true;
    return () => void (this.#closed -= 1);
  }

  /** Settles when nothing is left to do for turns that have ended. */
  settled(): Promise<void> {
    return this.#ends.settled();
  }

  #requireAccount(): void {
    if (this.#around.account.authorize?.() === false) {
      throw new SignInRequiredError();
    }
  }

  async #submit(chatId: string, message: TurnMessage, fingerprint: string): Promise<SentTurn> {
    const chat = await this.#around.store.open(chatId);
    const turn = chat.turns.find(({ clientMessageId: id }) => id === message.clientMessageId);
    if (!turn) return this.#launchFree(chatId, message);
    return checkSame(turn.submissionFingerprint, fingerprint) ?? { chat, turn };
  }

  #launchFree(chatId: string, message: TurnMessage): Promise<SentTurn> {
    if (this.#held.has(chatId)) throw new ChatBusyError();
    return this.#launch(chatId, message);
  }

  #launch(chatId: string, message: TurnMessage): Promise<SentTurn> {
    return this.#launchWith(chatId, (chat) => this.#start.accept(chat, message));
  }

  async #launchWith(
    chatId: string,
    accept: (chat: ChatRecord) => AcceptedTurn,
    work?: OwnWork,
  ): Promise<SentTurn> {
    if (this.#closed > 0) throw new Error(closedFor.theEnd);
    if (this.#launching.has(chatId) || this.#live.has(chatId)) throw new ChatBusyError();
    const launch: Launch = { isStopped: false, isRefused: false, ended: Promise.resolve() };
    this.#launching.set(chatId, launch);
    const sent = this.#bring(chatId, accept, launch, work);
    launch.ended = sent.catch(() => undefined);
    try {
      return await sent;
    } finally {
      this.#launching.delete(chatId);
      this.#tellIdle(chatId);
    }
  }

  async #bring(
    chatId: string,
    accept: (chat: ChatRecord) => AcceptedTurn,
    launch: Launch,
    work: OwnWork | undefined,
  ): Promise<SentTurn> {
    const chat = await this.#around.store.open(chatId);
    if (launch.isRefused) throw new Error(closedFor.theEnd);
    const accepted = accept(chat);
    const { live } = accepted;
    this.#live.set(chatId, live);
    this.#events.listenTo(live.runtime);
    if (launch.isStopped) live.giveUp();
    await this.#begin(accepted, work);
    return { chat, turn: live.turn };
  }

  async #begin(accepted: AcceptedTurn, work: OwnWork | undefined): Promise<void> {
    const { live, putMailBack } = accepted;
    try {
      await this.#start.begin(accepted, work);
      if (!live.outcome) this.#around.reports.turnChanged(live.chat, live.turn, { fields: true });
    } catch (error) {
      putMailBack();
      live.isWithAgent = false;
      const isStopped = isCancellation(error);
      const message = error instanceof Error ? error.message : String(error);
      await this.#end(
        live,
        isStopped ? { status: "interrupted" } : { status: "failed", error: message },
      );
      if (!isStopped) throw error;
    }
  }

  async #hearLateUsage({ chatId, turnId, usage }: LateUsage): Promise<void> {
    const { store, reports } = this.#around;
    const chat = store.summary(chatId) && (await store.open(chatId));
    const turn = chat?.turns.findLast(({ id }) => id === turnId);
    if (!chat || !turn) return;
    noteUsage(turn, usage);
    reports.turnChanged(chat, turn, { fields: true });
    if (turn.completedAt) this.#ends.recordUsage(chat, turn);
  }

  #end(live: LiveTurn, outcome: TurnOutcome): Promise<void> {
    return this.#ends.end(live, outcome, () => this.#live.delete(live.chat.id));
  }

  #tellIdle(chatId: string): void {
    if (!this.#around.store.summary(chatId)) return;
    for (const listener of this.#idleListeners) listener(chatId);
  }
}

/** Fails when a message came again under the same id with other words. */
function checkSame(known: string | undefined, fingerprint: string): undefined {
  if (known !== fingerprint) throw new Error("Submission changed.");
}

import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { longestMessage } from "@zundra/protocol/records/chat-input";
import type { QueuedMessage, QueuePauseReason, QueueState } from "@zundra/protocol/records/queue";
import { UserError } from "@zundra/protocol/user-error";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import {
  checkAttachments,
  isChatId,
  isPauseReason,
  readQueue,
  writeQueue,
} from "./disk/queue-file.ts";
import { type TurnReport, TurnReports } from "./turn-reports.ts";

const maximumItems = 30;

const messages = {
  closing: "Queued messages are paused while Zundra closes.",
  gone: "That queued message is no longer available.",
  notSaved:
    "Queued messages could not be saved. They are paused; restore access to this conversation's storage before resuming.",
  notStarted:
    "Queued messages could not start. They are paused; check this conversation before resuming.",
};

export interface QueueInput {
  text: string;
  attachments?: ChatAttachment[] | undefined;
}

export interface EnqueueInput extends QueueInput {
  chatId: string;
  /** A message that comes again under the same id waits once. */
  clientMessageId?: string | undefined;
  displayText?: string | undefined;
  schedule?: QueuedMessage["schedule"];
}

export interface ChatQueueOptions {
  root: string;
  /** Whether the chat can't take a new turn now; throws for a chat that doesn't exist. */
  isBusy: (chatId: string) => boolean;
  /** Starts a turn with the message; fails when it can't start. */
  send: (item: QueuedMessage) => Promise<{ turnId: string }>;
  onProblem: (error: unknown) => void;
  now?: () => number;
}

interface QueueEvents {
  changed: [QueueState];
  problem: [{ chatId: string; message: string }];
}

/** What is going on with one chat's messages. */
interface Delivery {
  /** Messages go out as soon as the chat is free. */
  armed: boolean;
  pauseReason: QueuePauseReason | null;
  /** The message whose turn is starting or running. */
  current: QueuedMessage | undefined;
  isStarting: boolean;
  /** The user has stopped a turn that hasn't ended yet. */
  isStopping: boolean;
}

/**
 * Messages that were sent to busy chats. Each goes out as a turn of its own when the one before has ended
 * well; after any other end, and after a restart, they wait for the user.
 */
export class ChatQueue extends EventEmitter<QueueEvents> {
  readonly #path: string;
  readonly #options: ChatQueueOptions;
  #items: QueuedMessage[];
  readonly #deliveries = new Map<string, Delivery>();
  readonly #reports = new TurnReports();
  #stopped = false;

  constructor(options: ChatQueueOptions) {
    super();
    this.#options = options;
    this.#path = join(options.root, "queued-messages.json");
    const items = readOrBeginAnew(this.#path, options.onProblem, () => readQueue(this.#path));
    this.#items = items.map(afterRestart);
    for (const { chatId } of this.#items) this.#delivery(chatId).pauseReason = "restarted";
  }

  state(chatId: string): QueueState {
    if (!isChatId(chatId)) throw new Error("Choose a conversation before using queued messages.");
    const { armed, pauseReason } = this.#delivery(chatId);
    const items = structuredClone(this.#itemsOf(chatId));
    return { chatId, armed, paused: pauseReason !== null, pauseReason, items };
  }

  list(): QueueState[] {
    return this.#chatsWithItems().map((chatId) => this.state(chatId));
  }

  enqueue(input: EnqueueInput): QueuedMessage {
    if (this.#stopped) throw new Error(messages.closing);
    const { chatId, clientMessageId, text, displayText, attachments = [], schedule } = input;
    const known = clientMessageId && this.#find(clientMessageId);
    if (known) return structuredClone(known);
    if (!isChatId(chatId) || !isSendable(text, attachments)) {
      throw new Error("Add a message or attachment before queuing it.");
    }
    checkAttachments(attachments);
    if (this.#itemsOf(chatId).length >= maximumItems) {
      throw new UserError("local.queue.full");
    }
    const time = this.#time();
    const item: QueuedMessage = structuredClone({
      id: clientMessageId ?? randomUUID(),
      chatId,
      text,
      ...(displayText && { displayText }),
      attachments,
      ...(schedule && { schedule }),
      status: this.#delivery(chatId).pauseReason ? "paused" : "queued",
      createdAt: time,
      updatedAt: time,
    });
    const before = this.#items;
    this.#items = [...before, item];
    // Whoever sent it still has it.
    this.#record(chatId, () => (this.#items = before));
    return structuredClone(item);
  }

  /** Whether the message waits in the chat, or has just gone out. */
  has(chatId: string, itemId: string): boolean {
    return this.#find(itemId)?.chatId === chatId;
  }

  /** Also switches delivery on, unless something holds the chat's messages back. */
  enqueueForDelivery(input: EnqueueInput): QueuedMessage {
    const { paused, armed, items } = this.state(input.chatId);
    const item = this.enqueue(input);
    if (!paused && (armed || items.length === 0)) this.resume(input.chatId);
    return item;
  }

  edit(itemId: string, { text, attachments }: QueueInput): QueuedMessage {
    const item = this.#find(itemId);
    if (!item) throw new Error(messages.gone);
    this.#refuseStarted(item, "changing");
    const kept = attachments ?? item.attachments;
    if (!isSendable(text, kept)) throw new Error("Add a message or attachment before saving it.");
    checkAttachments(kept);
    item.text = text;
    delete item.displayText;
    delete item.sentAt;
    item.attachments = structuredClone(kept);
    this.#touch(item);
    this.#record(item.chatId);
    return structuredClone(item);
  }

  /** Fails for one that has gone: whoever takes it back would have it twice. */
  remove(itemId: string): void {
    const item = this.#find(itemId);
    if (!item) throw new Error(messages.gone);
    this.#refuseStarted(item, "removing");
    const before = this.#items;
    this.#drop(item);
    this.#record(item.chatId, () => (this.#items = before));
  }

  /** The message has reached the agent in another way: it never goes out again, even if that can't be saved. */
  delivered(itemId: string): void {
    const item = this.#find(itemId);
    if (!item) return;
    this.#drop(item);
    this.#record(item.chatId);
  }

  /** The chat is gone, and all that waited there with it, whether or not that can be saved now. */
  forget(chatId: string): void {
    const items = this.#items.filter((item) => item.chatId !== chatId);
    this.#deliveries.delete(chatId);
    if (items.length === this.#items.length) return;
    this.#items = items;
    try {
      this.#save();
    } catch (error) {
      this.#options.onProblem(error);
    }
    this.emit("changed", this.state(chatId));
  }

  /** `index` counts the messages that still wait. */
  reorder(chatId: string, itemId: string, index: number): QueueState {
    if (this.#stopped) throw new Error(messages.closing);
    if (!isChatId(chatId) || !Number.isInteger(index)) {
      throw new Error("Choose a conversation before reordering its queue.");
    }
    const item = this.#find(itemId);
    if (item?.chatId !== chatId) throw new Error(messages.gone);
    this.#refuseStarted(item, "reordering");
    const items = this.#itemsOf(chatId);
    const waiting = items.filter((other) => !this.#isStarted(other));
    const target = Math.min(Math.max(index, 0), waiting.length - 1);
    if (waiting[target] === item) return this.state(chatId);
    const others = waiting.filter((other) => other !== item);
    const order = items.filter((other) => this.#isStarted(other));
    order.push(...others.toSpliced(target, 0, item));
    this.#touch(item);
    // Messages of other chats keep their places.
    this.#items = this.#items.map((other) =>
      other.chatId === chatId ? (order.shift() as QueuedMessage) : other,
    );
    this.#record(chatId);
    return this.state(chatId);
  }

  pause(chatId: string, reason: QueuePauseReason = "manual"): void {
    if (!isChatId(chatId) || !isPauseReason(reason)) {
      throw new Error("Choose a conversation before pausing its queue.");
    }
    this.#hold(chatId, reason);
    this.#delivery(chatId).isStopping = reason === "interrupted";
    this.#record(chatId);
  }

  resume(chatId: string): void {
    if (this.#stopped) throw new Error(messages.closing);
    if (!isChatId(chatId)) throw new Error("Choose a conversation before resuming its queue.");
    const delivery = this.#delivery(chatId);
    delivery.armed = true;
    delivery.pauseReason = null;
    for (const item of this.#itemsOf(chatId)) if (item.status !== "sending") item.status = "queued";
    this.#record(chatId);
    this.#kick(chatId);
  }

  /** Takes the end of any turn, and finds out by its ids alone whether it delivered a message. */
  onTurnCompleted(report: TurnReport): void {
    const { chatId, turnId, status, queueId } = report;
    const isKnownEnd = ["completed", "failed", "interrupted"].includes(status);
    if (!isChatId(chatId) || typeof turnId !== "string" || !turnId || !isKnownEnd) {
      throw new Error("The queued turn result could not be verified.");
    }
    if (this.#reports.isHandled(report)) return;
    const delivery = this.#delivery(chatId);
    const item = delivery.current;
    if (!item) {
      this.#reports.markHandled(report);
      // Whoever has resumed since the stop wants the messages to go out.
      const isKnownStop = delivery.isStopping && status === "interrupted";
      delivery.isStopping = false;
      if (status !== "completed" && !isKnownStop) {
        this.#hold(chatId, status);
        this.#record(chatId);
      } else if (delivery.armed) this.#kick(chatId);
      return;
    }
    if (queueId !== undefined && queueId !== item.id) return;
    if (item.turnId !== undefined && item.turnId !== turnId) return;
    if (queueId === undefined && item.turnId === undefined) this.#reports.hold(report);
    else this.#complete(item, report);
  }

  onChatIdle(chatId: string): void {
    const { armed } = this.#delivery(chatId);
    if (!this.#stopped && armed && !this.#options.isBusy(chatId)) this.#kick(chatId);
  }

  /** Lets the running turns end, and everything else wait as after a restart. */
  suspend(): void {
    for (const delivery of this.#deliveries.values()) delivery.armed = false;
    for (const item of this.#items) {
      const delivery = this.#delivery(item.chatId);
      delivery.pauseReason = "restarted";
      if (delivery.current === item) continue;
      item.status = "paused";
      delete item.turnId;
    }
    const chats = this.#chatsWithItems();
    try {
      this.#save();
    } catch (error) {
      for (const chatId of chats) this.#reportProblem(chatId, messages.notSaved);
      throw new Error(messages.notSaved, { cause: error });
    }
    for (const chatId of chats) this.emit("changed", this.state(chatId));
  }

  stop(): void {
    this.#stopped = true;
    this.suspend();
  }

  #kick(chatId: string): void {
    this.#deliver(chatId).catch(() => {
      if (this.#delivery(chatId).pauseReason === "failed") return;
      this.#reportProblem(chatId, messages.notStarted);
    });
  }

  async #deliver(chatId: string): Promise<void> {
    const delivery = this.#delivery(chatId);
    const item = this.#itemsOf(chatId)[0];
    if (!item || !this.#canDeliver(chatId, delivery)) return;
    delivery.isStarting = true;
    delivery.isStopping = false;
    delivery.current = item;
    try {
      await this.#start(item, delivery);
    } finally {
      delivery.isStarting = false;
    }
    if (this.#canDeliver(chatId, delivery)) this.#kick(chatId);
  }

  #canDeliver(chatId: string, { armed, isStarting, current }: Delivery): boolean {
    if (this.#stopped || !armed || isStarting || current) return false;
    return !this.#options.isBusy(chatId);
  }

  async #start(item: QueuedMessage, delivery: Delivery): Promise<void> {
    let turnId: string;
    try {
      item.status = "sending";
      // One from before a restart would make the end of the new turn look like another's.
      delete item.turnId;
      this.#touch(item);
      this.#record(item.chatId);
      ({ turnId } = await this.#options.send(structuredClone(item)));
      if (typeof turnId !== "string" || !turnId) throw new Error("Missing queued turn identity.");
    } catch (error) {
      // The turn may have ended before its start was reported, and then shows what went wrong.
      if (delivery.current !== item) return;
      this.#putBack(item, "failed");
      this.emit("problem", { chatId: item.chatId, message: (error as Error).message });
      return;
    }
    if (delivery.current !== item) return;
    // From here on the agent has the message: even if it can't be saved, it must not go out again.
    item.turnId = turnId;
    item.sentAt = this.#time();
    const report = this.#reports.takeHeld({ chatId: item.chatId, turnId });
    if (report) this.#complete(item, report);
    else this.#record(item.chatId);
  }

  #complete(item: QueuedMessage, report: TurnReport): void {
    this.#reports.markHandled(report);
    if (report.status !== "completed") {
      // Its turn may have ended before its start was reported.
      if (!item.turnId) item.sentAt = this.#time();
      this.#putBack(item, report.status);
      return;
    }
    const { chatId } = item;
    const delivery = this.#delivery(chatId);
    delivery.current = undefined;
    this.#drop(item);
    this.#record(chatId);
    if (delivery.armed) this.#kick(chatId);
  }

  /** Lets a message whose turn did not end well wait for the user, and with it the chat's other ones. */
  #putBack(item: QueuedMessage, reason: "failed" | "interrupted"): void {
    const delivery = this.#delivery(item.chatId);
    delivery.current = undefined;
    delivery.armed = false;
    delivery.pauseReason = reason;
    item.status = "paused";
    delete item.turnId;
    this.#touch(item);
    this.#record(item.chatId);
  }

  #hold(chatId: string, reason: QueuePauseReason): void {
    const delivery = this.#delivery(chatId);
    delivery.armed = false;
    delivery.pauseReason = reason;
    for (const item of this.#itemsOf(chatId)) if (item.status !== "sending") item.status = "paused";
  }

  /**
   * Saves and tells a change. When it can't be saved, nothing goes out any more; the change itself stays, unless
   * `undo` takes it back.
   */
  #record(chatId: string, undo?: () => void): void {
    try {
      this.#save();
    } catch (error) {
      undo?.();
      this.#reportProblem(chatId, messages.notSaved);
      throw new Error(messages.notSaved, { cause: error });
    }
    this.emit("changed", this.state(chatId));
  }

  #reportProblem(chatId: string, message: string): void {
    this.#hold(chatId, "failed");
    this.emit("problem", { chatId, message });
  }

  #save(): void {
    const paused: Record<string, QueuePauseReason> = {};
    for (const [chatId, { pauseReason }] of this.#deliveries) {
      if (pauseReason) paused[chatId] = pauseReason;
    }
    writeQueue(this.#path, this.#items, paused);
  }

  #delivery(chatId: string): Delivery {
    let delivery = this.#deliveries.get(chatId);
    if (!delivery) {
      delivery = {
        armed: false,
        pauseReason: null,
        current: undefined,
        isStarting: false,
        isStopping: false,
      };
      this.#deliveries.set(chatId, delivery);
    }
    return delivery;
  }

  #itemsOf(chatId: string): QueuedMessage[] {
    return this.#items.filter((item) => item.chatId === chatId);
  }

  #chatsWithItems(): string[] {
    return [...new Set(this.#items.map(({ chatId }) => chatId))];
  }

  #find(itemId: string): QueuedMessage | undefined {
    return this.#items.find(({ id }) => id === itemId);
  }

  #drop(item: QueuedMessage): void {
    this.#items = this.#items.filter((other) => other !== item);
  }

  #isStarted(item: QueuedMessage): boolean {
    return item.status === "sending" || this.#delivery(item.chatId).current === item;
  }

  #refuseStarted(item: QueuedMessage, action: string): void {
    if (!this.#isStarted(item)) return;
    throw new Error(`This message has already started. Stop the current turn before ${action} it.`);
  }

  #touch(item: QueuedMessage): void {
    item.updatedAt = this.#time();
  }

  #time(): string {
    return new Date(this.#options.now?.() ?? Date.now()).toISOString();
  }
}

/** What was on its way may have arrived before the program ended. */
function afterRestart(item: QueuedMessage): QueuedMessage {
  const sentAt = item.sentAt ?? (item.status === "sending" ? item.updatedAt : undefined);
  return { ...item, status: "paused", ...(sentAt && { sentAt }) };
}

function isSendable(text: unknown, attachments: readonly unknown[]): boolean {
  if (typeof text !== "string" || text.length > longestMessage) return false;
  return text.trim() !== "" || attachments.length > 0;
}

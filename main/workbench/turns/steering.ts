import { randomUUID } from "node:crypto";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { QueuedMessage } from "@zundra/protocol/records/queue";
import { UserError } from "@zundra/protocol/user-error";
import type { ChatQueue } from "../chats/chat-queue.ts";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import type { LiveTurn } from "./live-turn.ts";
import type { TurnMessage } from "./message.ts";
import { itemNews } from "./turn-events.ts";
import type { SentTurn, Turns } from "./turns.ts";

const messages = {
  underWay: "A queued-message action is already in progress.",
  stopped: "The response was interrupted, so your message was not added.",
  gone: "That queued message is no longer available.",
  started: "This message has already started.",
};

export interface SteeringOptions {
  turns: Turns;
  store: Pick<ChatStore, "open">;
  reports: ChatReports;
  queue: ChatQueue;
  emit: (event: WorkbenchEvent) => void;
}

/** Stops running turns, and gives them further messages. */
export class Steering {
  readonly #options: SteeringOptions;

  constructor(options: SteeringOptions) {
    this.#options = options;
  }

  /** Settles when the turn has ended, with all that it started. What is queued waits for the user. */
  async interrupt(chatId: string): Promise<void> {
    const { turns, store, queue, emit } = this.#options;
    const stopping = turns.stop(chatId);
    stopping.catch(() => undefined);
    if ((await store.open(chatId)).remoteWorkspace) return;
    try {
      queue.pause(chatId, "interrupted");
    } catch {
      emit({ type: "queue-problem", chatId });
    }
    await stopping;
  }

  /** Gives the running turn a message. Where its agent takes none, a new turn takes the place of the old one. */
  async steer(chatId: string, text: string): Promise<void> {
    if (text.trim() === "") return;
    const { turns, store } = this.#options;
    const chat = await store.open(chatId);
    const live = turns.running(chatId);
    if (!live && !turns.isBusy(chatId)) await turns.send(chatId, { text });
    else if (live && this.#takesMessages(live)) await this.#add(live, text, true);
    else await this.preemptAndSend(chat, { text });
  }

  /** Gives the running turn a message, or fails: no other turn begins for it. */
  async steerRunning(chatId: string, text: string): Promise<void> {
    const live = this.#options.turns.running(chatId);
    if (!live) throw new UserError("local.queue.notTaken");
    if (!this.#takesMessages(live)) throw new UserError("local.queue.notTaken");
    await this.#add(live, text, false);
  }

  /** Gives the running turn a queued message, or leaves it in the queue. */
  async steerQueued(chatId: string, itemId: string): Promise<void> {
    const { turns, store, queue } = this.#options;
    if (turns.isHeld(chatId)) throw new Error(messages.underWay);
    const item = this.#queued(chatId, itemId);
    if (item.status === "sending") throw new Error(messages.started);
    const { text, attachments } = item;
    const chat = await store.open(chatId);
    turns.checkSendable(chat, { text, attachments });
    const live = turns.running(chatId);
    if (!live) throw new UserError("local.queue.notTaken");
    if (!this.#takesMessages(live) || attachments.length > 0)
      throw new UserError("local.queue.notTaken");
    await this.#orPause(chatId, () =>
      turns.hold(chatId, async () => {
        await this.#add(live, text, false);
        queue.delivered(itemId);
      }),
    );
  }

  /** Ends the running turn and sends a queued message. */
  async interruptQueued(chatId: string, itemId: string): Promise<void> {
    const { turns, store, queue } = this.#options;
    if (turns.isHeld(chatId)) throw new Error(messages.underWay);
    const { text, attachments, displayText, status } = this.#queued(chatId, itemId);
    if (status === "sending") throw new Error(messages.gone);
    const chat = await store.open(chatId);
    await this.#orPause(chatId, async () => {
      await this.preemptAndSend(chat, { text, attachments, displayText });
      queue.delivered(itemId);
    });
  }

  /** Ends the running turn to make room for a message. Refuses one that can't be sent before it ends anything. */
  preemptAndSend(chat: ChatRecord, message: TurnMessage): Promise<SentTurn> {
    const { turns } = this.#options;
    turns.checkSendable(chat, message);
    return turns.hold(chat.id, async (send) => {
      await turns.stop(chat.id, { makesRoom: true });
      return send(message);
    });
  }

  #takesMessages({ chat, runtime, outcome }: LiveTurn): boolean {
    return !outcome && chat.status === "running" && "steer" in runtime;
  }

  async #add(live: LiveTurn, text: string, maySend: boolean): Promise<void> {
    const { chat, turn, runtime } = live;
    try {
      // An agent that dies takes nothing more, and can't say so.
      const isGone = live.ended.then(() => Promise.reject(new UserError("local.queue.notTaken")));
      await Promise.race([this.#options.turns.begun(chat.id), isGone]);
      await Promise.race([runtime.steer?.(chat.id, text), isGone]);
    } catch (error) {
      if (!live.outcome) throw error;
      if (!maySend) throw new UserError("local.queue.notTaken", {}, { cause: error });
      if (live.outcome.status === "interrupted" && !live.makesRoom)
        throw new Error(messages.stopped, { cause: error });
      // The turn ended before it could take the message.
      await live.ended;
      await this.#options.turns.send(chat.id, { text });
      return;
    }
    const item = { id: `user-${randomUUID()}`, type: "userMessage", text, displayText: text };
    turn.items.push(item);
    this.#options.reports.turnChanged(chat, turn, itemNews(turn, item), { isSaved: true });
  }

  #queued(chatId: string, itemId: string): QueuedMessage {
    const item = this.#options.queue.state(chatId).items.find(({ id }) => id === itemId);
    if (!item) throw new Error(messages.gone);
    return item;
  }

  /** After a failure the user decides what becomes of the queue. */
  async #orPause(chatId: string, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.#options.queue.pause(chatId, "failed");
      throw error;
    }
  }
}

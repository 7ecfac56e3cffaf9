import { isChatActive } from "@zundra/protocol/chat-list";
import type { QueuedMessage, QueuePauseReason } from "@zundra/protocol/records/queue";
import type { SessionDocument } from "@zundra/protocol/session";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { buildSubmission, selectionOf } from "../chats/submission.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { type KeptQueue, type KeptQueues, stateOf } from "./kept-queues.ts";

type Queue = Required<NonNullable<WorkspaceApi["messageQueue"]>>;

const most = { characters: 200_000, files: 100, messages: 100 };
/** In milliseconds. */
const stopPatience = 30_000;
const lookPause = 200;

const notThere = "That queued message is no longer available.";

const pause = (ms: number) => new Promise((over) => setTimeout(over, ms));

/** Keeps messages here until their chat is free, for a service that keeps none. */
export class LocalQueue {
  readonly #context: FacadeContext;
  readonly #kept: () => KeptQueues;
  /** Chats with a message that goes ahead of the others. */
  readonly #hurrying = new Set<string>();

  constructor(context: FacadeContext, kept: () => KeptQueues) {
    this.#context = context;
    this.#kept = kept;
    // The account may have ended in the meantime.
    context.onChatAtRest((document) => void this.#rested(document).catch(() => undefined));
  }

  readonly add: Queue["add"] = async ({ attachments = [], clientMessageId, ...given }) => {
    const { chatId, text, replyTo } = given;
    const queue = this.#kept().get(chatId);
    if (queue.items.length >= most.messages) throw new Error("Queued message limit reached.");
    check(text, attachments);
    const now = new Date().toISOString();
    const id = clientMessageId ?? crypto.randomUUID();
    const item: QueuedMessage = {
      id,
      chatId,
      text: text.trim(),
      attachments,
      ...(replyTo && { replyTo }),
      status: "queued",
      createdAt: now,
      updatedAt: now,
    };
    try {
      await this.#kept().change(chatId, { ...queue, items: [...queue.items, item] });
    } catch (error) {
      this.#without(chatId, id).catch(() => undefined);
      throw error;
    }
    this.#tryNext(chatId);
    return item;
  };

  readonly edit: Queue["edit"] = async (id, { text, attachments }) => {
    const { chatId, queue, item } = this.#waiting(id);
    const changed = { ...item, text, attachments: attachments ?? item.attachments };
    check(text, changed.attachments);
    const items = queue.items.map((each) => (each.id === id ? changed : each));
    await this.#kept().change(chatId, { ...queue, items });
    return changed;
  };

  readonly remove: Queue["remove"] = async (id) => {
    await this.#without(this.#waiting(id).chatId, id);
  };

  readonly pause: Queue["pause"] = (chatId) => this.#pause(chatId, "manual");

  readonly resume: Queue["resume"] = async (chatId) => {
    const queue = this.#kept().get(chatId);
    await this.#kept().change(chatId, { ...queue, paused: false, pauseReason: null });
    this.#tryNext(chatId);
  };

  readonly reorder: Queue["reorder"] = async (chatId, id, toIndex) => {
    const queue = this.#kept().get(chatId);
    const { item } = this.#waiting(id);
    const others = queue.items.filter((each) => each.id !== id);
    const place = Math.max(0, Math.min(toIndex, others.length));
    const now: KeptQueue = { ...queue, items: others.toSpliced(place, 0, item) };
    await this.#kept().change(chatId, now);
    return stateOf(chatId, now);
  };

  readonly steer: Queue["steer"] = (chatId, id) =>
    this.#hurry(chatId, id, async ({ text, attachments }, { client }) => {
      const { turns } = await client.documents.get(chatId);
      await client.outbox.change(chatId, "/steer", "POST", {
        ...buildSubmission(text, attachments),
        clientMessageId: id,
        expectedTurnId: turns.at(-1)?.id,
      });
    });

  readonly interrupt: Queue["interrupt"] = (chatId, id) =>
    this.#hurry(chatId, id, async (item, from) => {
      await stopTurn(chatId, from);
      await this.#send(item, from);
    });

  #waiting(id: string) {
    const found = this.#kept().find(id);
    if (!found || found.item.status === "sending") throw new Error(notThere);
    return found;
  }

  async #hurry(
    chatId: string,
    id: string,
    work: (item: QueuedMessage, from: CloudAccount) => Promise<void>,
  ): Promise<void> {
    if (this.#hurrying.has(chatId)) {
      throw new Error("A queued-message action is already in progress.");
    }
    const { item } = this.#waiting(id);
    this.#hurrying.add(chatId);
    try {
      await work(item, this.#context.account());
      await this.#without(chatId, id);
    } catch (error) {
      await this.#pause(chatId, "failed");
      throw error;
    } finally {
      this.#hurrying.delete(chatId);
      this.#tryNext(chatId);
    }
  }

  async #pause(chatId: string, pauseReason: QueuePauseReason): Promise<void> {
    const queue = this.#kept().get(chatId);
    const items = queue.items.map((item) => ({ ...item, status: "queued" as const }));
    await this.#kept().change(chatId, { ...queue, items, paused: true, pauseReason });
  }

  async #without(chatId: string, id: string): Promise<void> {
    const queue = this.#kept().get(chatId);
    const items = queue.items.filter((item) => item.id !== id);
    await this.#kept().change(chatId, { ...queue, items });
  }

  async #rested(document: SessionDocument): Promise<void> {
    const { id } = document.chat;
    const { items, isAtService } = this.#kept().get(id);
    if (items.length === 0 || isAtService || this.#hurrying.has(id)) return;
    const status = document.turns.at(-1)?.status;
    const isBroken = status === "failed" || status === "interrupted";
    await (isBroken ? this.#pause(id, "interrupted") : this.#next(id)).catch(() => undefined);
  }

  /** What fails here is told by the queue, which pauses. */
  #tryNext(chatId: string): void {
    this.#next(chatId).catch(() => undefined);
  }

  async #next(chatId: string): Promise<void> {
    const from = this.#context.account();
    const { chat } = await from.client.documents.get(chatId);
    const queue = this.#kept().get(chatId);
    const [item] = queue.items;
    const isWaiting = queue.paused || queue.isAtService || this.#hurrying.has(chatId);
    if (!item || isWaiting || isChatActive(chat) || item.status === "sending") return;
    const items = [{ ...item, status: "sending" as const }, ...queue.items.slice(1)];
    await this.#kept().change(chatId, { ...queue, items });
    from.ensureCurrent();
    try {
      await this.#send(item, from);
      await this.#without(chatId, item.id);
    } catch {
      if (!from.isCurrent()) return;
      await this.#pause(chatId, "failed");
      const source = `queue-delivery:${chatId}`;
      this.#context.unavailable(source, "Queued message could not be sent.");
    }
  }

  async #send(message: QueuedMessage, from: CloudAccount): Promise<void> {
    const { id, chatId, text, attachments, replyTo } = message;
    const document = await from.client.documents.get(chatId);
    const submission = {
      clientMessageId: id,
      ...buildSubmission(text, attachments),
      ...(replyTo && { replyTo }),
      originClientDeviceId: this.#context.deviceId,
      selection: selectionOf(document),
    };
    await from.client.outbox.send(chatId, submission, attachments);
  }
}

function check(text: string, attachments: readonly unknown[]): void {
  if (text.length > most.characters || attachments.length > most.files) {
    throw new Error("Queued message limit reached.");
  }
}

/** Resolves when the chat is free; fails when another turn has begun meanwhile. */
async function stopTurn(chatId: string, { client }: CloudAccount): Promise<void> {
  const { chat, turns } = await client.documents.get(chatId);
  if (!isChatActive(chat)) return;
  const turn = turns.at(-1);
  if (!turn) {
    throw new Error("The current turn could not be verified. Your message remains queued.");
  }
  await client.outbox.change(chatId, "/interrupt", "POST", { expectedTurnId: turn.id });
  for (let waited = 0; waited < stopPatience; waited += lookPause) {
    const now = await client.documents.refreshDocument(chatId);
    if (now.turns.at(-1)?.id !== turn.id) {
      throw new Error("The current turn changed. Your message remains queued.");
    }
    if (!isChatActive(now.chat)) return;
    await pause(lookPause);
  }
  throw new Error("The current turn is still stopping. Your message remains queued.");
}

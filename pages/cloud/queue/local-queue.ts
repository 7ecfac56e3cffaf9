import { isChatActive } from "@zundra/protocol/chat-list";
import { longestMessage } from "@zundra/protocol/records/chat-input";
import type { QueuedMessage, QueuePauseReason } from "@zundra/protocol/records/queue";
import type { SessionDocument } from "@zundra/protocol/session";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import { buildSubmission, selectionOf } from "../chats/submission.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { type KeptQueue, type KeptQueues, ownOf, pausedQueue, stateOf } from "./kept-queues.ts";

type Queue = Required<NonNullable<WorkspaceApi["messageQueue"]>>;

const most = { files: 100, messages: 100 };
/** In milliseconds. */
const stopPatience = 30_000;
const lookPause = 200;

const limitReached = "Queued message limit reached.";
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
      await this.#change(chatId, (queue) => {
        if (queue.items.length >= most.messages) throw new Error(limitReached);
        return { ...queue, items: [...queue.items, item] };
      });
    } catch (error) {
      this.#without(chatId, id).catch(() => undefined);
      throw error;
    }
    this.#tryNext(chatId);
    return item;
  };

  readonly edit: Queue["edit"] = async (id, { text, attachments }) => {
    const { chatId, item } = this.#waiting(id);
    check(text, attachments ?? item.attachments);
    const { items } = await this.#change(chatId, (queue) => {
      const before = waitingIn(queue, id);
      const changed = { ...before, text, attachments: attachments ?? before.attachments };
      return { ...queue, items: queue.items.map((each) => (each === before ? changed : each)) };
    });
    return items.find((each) => each.id === id)!;
  };

  readonly remove: Queue["remove"] = async (id) => {
    const { chatId } = this.#waiting(id);
    await this.#change(chatId, (queue) => {
      const item = waitingIn(queue, id);
      return { ...queue, items: queue.items.filter((each) => each !== item) };
    });
  };

  readonly pause: Queue["pause"] = (chatId) => this.#pause(chatId, "manual");

  readonly resume: Queue["resume"] = async (chatId) => {
    await this.#change(chatId, (queue) => ({ ...queue, paused: false, pauseReason: null }));
    this.#tryNext(chatId);
  };

  readonly reorder: Queue["reorder"] = async (chatId, id, toIndex) => {
    const now = await this.#change(chatId, (queue) => {
      const item = waitingIn(queue, id);
      const others = queue.items.filter((each) => each !== item);
      const place = Math.max(0, Math.min(toIndex, others.length));
      return { ...queue, items: others.toSpliced(place, 0, item) };
    });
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

  /** What the service has is its own. */
  #change(chatId: string, work: (queue: KeptQueue) => KeptQueue): Promise<KeptQueue> {
    return this.#kept().change(chatId, (queue) => work(ownOf(queue)));
  }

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
    this.#waiting(id);
    this.#hurrying.add(chatId);
    try {
      await this.#kept().alone(chatId, async () => {
        // Another window may have sent it meanwhile.
        const item = waitingIn(await this.#kept().read(chatId), id);
        const from = this.#context.account();
        try {
          await work(item, from);
          await this.#without(chatId, id);
        } catch (error) {
          await this.#pause(chatId, "failed");
          throw error;
        }
      });
    } finally {
      this.#hurrying.delete(chatId);
      this.#tryNext(chatId);
    }
  }

  async #pause(chatId: string, pauseReason: QueuePauseReason): Promise<void> {
    await this.#change(chatId, (queue) => pausedQueue(queue, pauseReason));
  }

  async #without(chatId: string, id: string): Promise<void> {
    await this.#change(chatId, (queue) => ({
      ...queue,
      items: queue.items.filter((item) => item.id !== id),
    }));
  }

  async #rested({ chat: { id } }: SessionDocument): Promise<void> {
    await this.#next(id, { isAfterTurn: true });
  }

  /** What fails here is told by the queue, which pauses. */
  #tryNext(chatId: string): void {
    this.#next(chatId).catch(() => undefined);
  }

  async #next(chatId: string, { isAfterTurn = false } = {}): Promise<void> {
    const known = this.#kept().get(chatId);
    if (known.items.length === 0 || known.paused || known.isAtService) return;
    let isSent = false;
    await this.#kept().alone(chatId, async () => {
      const from = this.#context.account();
      const { documents } = from.client;
      if (isChatActive((await documents.get(chatId)).chat)) return;
      // Another window may have sent the one before, and this one not have heard of its turn.
      const { chat, turns } = await documents.inspect(chatId).catch(() => documents.get(chatId));
      if (isChatActive(chat)) return;
      const status = turns.at(-1)?.status;
      if (isAfterTurn && (status === "failed" || status === "interrupted")) {
        await this.#pause(chatId, "interrupted");
        return;
      }
      isSent = await this.#sendFirst(chatId, from);
    });
    // A short turn may have ended before anybody here knew of it.
    if (isSent) await this.#next(chatId, { isAfterTurn: true });
  }

  async #sendFirst(chatId: string, from: CloudAccount): Promise<boolean> {
    const queue = await this.#change(chatId, (now) => {
      const [first, ...others] = now.items;
      if (now.paused || !first) return now;
      return { ...now, items: [{ ...first, status: "sending" }, ...others] };
    });
    const [item] = queue.items;
    if (queue.paused || !item) return false;
    from.ensureCurrent();
    try {
      await this.#send(item, from);
      await this.#without(chatId, item.id);
      return true;
    } catch {
      if (!from.isCurrent()) return false;
      await this.#pause(chatId, "failed");
      const source = `queue-delivery:${chatId}`;
      this.#context.unavailable(source, "Queued message could not be sent.");
      return false;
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
  if (text.length > longestMessage || attachments.length > most.files) {
    throw new Error(limitReached);
  }
}

/** As it is stored, unless it is on its way or gone. */
function waitingIn({ items }: KeptQueue, id: string): QueuedMessage {
  const item = items.find((each) => each.id === id);
  if (!item || item.status === "sending") throw new Error(notThere);
  return item;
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

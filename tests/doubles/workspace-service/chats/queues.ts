import { chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import { recordIdSchema } from "@zundra/protocol/schemas";
import { turnSubmission, type SessionTurn, type TurnSubmission } from "@zundra/protocol/session";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { Chat } from "./chat.ts";
import { interrupt, steer, submit } from "./submissions.ts";

interface Waiting {
  id: string;
  submission: TurnSubmission;
  attachments: readonly unknown[];
  createdAt: string;
  /** Its turn is about to begin: nothing changes it any more. */
  isSent?: boolean;
}

interface Queue {
  items: Waiting[];
  pauseReason?: "manual" | "failed" | "interrupted" | "restored";
}

const maximumItems = 100;
const maximumText = 200_000;

/** Messages that wait until their chat is free. */
export class Queues {
  readonly #queues = new Map<string, Queue>();
  readonly #account: Account;
  #isHeld = false;

  constructor(account: Account) {
    this.#account = account;
    account.chats.onEnd.push((chat, ended) => this.#goOn(chat, ended));
    account.chats.onRemove.push(({ id }) => this.#queues.delete(id));
  }

  /** From now on messages that leave their queues are still being sent, until the returned function is called. */
  holdSending(): () => void {
    this.#isHeld = true;
    return () => {
      this.#isHeld = false;
      for (const [chatId, queue] of this.#queues)
        this.#deliver(this.#account.chats.get(chatId), queue);
    };
  }

  /** What waits for a chat, for tests to read. */
  texts(chatId: string): string[] {
    return this.#of(chatId).items.map(({ submission }) => submission.text);
  }

  /** As clients read it. */
  state(chatId: string): object {
    const { items, pauseReason } = this.#of(chatId);
    return {
      items: items.map(({ id, submission, attachments, createdAt, isSent }) => {
        const { text, replyTo } = submission;
        const status = isSent ? "sending" : "queued";
        return { id, chatId, text, attachments, replyTo, createdAt, status };
      }),
      paused: pauseReason !== undefined,
      pauseReason,
    };
  }

  act(chat: Chat, action: z.infer<typeof queueAction>): object {
    const queue = this.#of(chat.id);
    switch (action.action) {
      case "import":
      case "add":
        this.#add(chat, queue, action.submission, action.attachments);
        if (action.action === "import") queue.pauseReason = "restored";
        break;
      case "edit": {
        const { submission, attachments, text } = action;
        checkLength(text);
        const item = waitingIn(queue, action.id);
        if (item) Object.assign(item, { submission: { ...submission, text }, attachments });
        break;
      }
      case "remove": {
        const item = waitingIn(queue, action.id);
        queue.items = queue.items.filter((one) => one !== item);
        break;
      }
      case "reorder": {
        const item = waitingIn(queue, action.id);
        if (!item) break;
        const others = queue.items.filter((one) => one !== item);
        const first = others[0]?.isSent ? 1 : 0;
        queue.items = others.toSpliced(Math.max(first, action.toIndex), 0, item);
        break;
      }
      case "pause":
        queue.pauseReason = "manual";
        break;
      case "resume":
        delete queue.pauseReason;
        break;
      case "steer":
      case "interrupt":
        this.#hurry(chat, queue, action);
    }
    this.#account.pages.changed();
    this.#deliver(chat, queue);
    return this.state(chat.id);
  }

  #of(chatId: string): Queue {
    const queue = this.#queues.get(chatId) ?? { items: [] };
    this.#queues.set(chatId, queue);
    return queue;
  }

  #add(
    chat: Chat,
    queue: Queue,
    submission: TurnSubmission,
    attachments: readonly unknown[],
  ): void {
    const { clientMessageId: id, text } = submission;
    const isKnown = chat.arrived.has(id) || queue.items.some((item) => item.id === id);
    if (isKnown) return;
    checkLength(text);
    if (queue.items.length >= maximumItems) throw new Refusal(409, "queue_limit");
    queue.items.push({ id, submission, attachments, createdAt: this.#account.time.text() });
  }

  /** A message doesn't wait any longer: it goes into the answer, or takes its place. */
  #hurry(
    chat: Chat,
    queue: Queue,
    { action, id, turnId }: { action: "steer" | "interrupt"; id: string; turnId: string },
  ): void {
    const item = waitingIn(queue, id);
    if (!item) return;
    if (action === "steer") {
      const { text, attachmentIds } = item.submission;
      steer(this.#account, chat, {
        text,
        attachmentIds,
        clientMessageId: id,
        expectedTurnId: turnId,
      });
      queue.items = queue.items.filter((one) => one !== item);
      return;
    }
    if (chat.running && chat.running.id !== turnId)
      throw new Refusal(409, "interrupt_turn_changed");
    queue.items = [item, ...queue.items.filter((one) => one !== item)];
    interrupt(this.#account, chat);
    delete queue.pauseReason;
  }

  #goOn(chat: Chat, { status }: SessionTurn): void {
    const queue = this.#of(chat.id);
    const hasFailed = status === "failed" || status === "interrupted";
    if (hasFailed && queue.items.length > 0 && !queue.pauseReason) {
      queue.pauseReason = status;
      this.#account.pages.changed();
    }
    this.#deliver(chat, queue);
  }

  #deliver(chat: Chat, queue: Queue): void {
    const [next] = queue.items;
    if (!next || (queue.pauseReason && !next.isSent) || chat.running) return;
    if (this.#isHeld) {
      next.isSent = true;
      this.#account.pages.changed();
      return;
    }
    try {
      submit(this.#account, chat.id, next.submission);
      queue.items = queue.items.slice(1);
    } catch {
      // Nobody pays, or its device is away: the message stays where the user finds it.
      queue.pauseReason = "failed";
      delete next.isSent;
    }
    this.#account.pages.changed();
  }
}

const waitingIn = ({ items }: Queue, id: string) =>
  items.find((item) => item.id === id && !item.isSent);

function checkLength(text: string): void {
  if (text.length > maximumText) throw new Refusal(409, "queue_limit");
}

const id = recordIdSchema;
const message = { submission: turnSubmission, attachments: z.array(chatAttachmentSchema) };
const queueAction = z.discriminatedUnion("action", [
  z.strictObject({ action: z.enum(["import", "add"]), ...message }),
  z.strictObject({ action: z.literal("edit"), id, text: z.string(), ...message }),
  z.strictObject({ action: z.enum(["pause", "resume"]) }),
  z.strictObject({ action: z.literal("remove"), id }),
  z.strictObject({ action: z.literal("reorder"), id, toIndex: z.int() }),
  z.strictObject({ action: z.enum(["steer", "interrupt"]), id, turnId: id }),
]);

export const queueRoutes = [
  route("GET /v1/sessions/:chat/queue", {}, ({ account, ids }) =>
    account.queues.state(account.chats.get(ids.chat).id),
  ),
  route("POST /v1/sessions/:chat/queue", { body: queueAction }, ({ account, ids, body }) =>
    account.queues.act(account.chats.get(ids.chat), body),
  ),
];

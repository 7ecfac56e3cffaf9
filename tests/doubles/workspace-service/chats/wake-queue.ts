import { recordIdSchema } from "@zundra/protocol/schemas";
import { turnSubmission, type SessionTurn } from "@zundra/protocol/session";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { route } from "../transport/route.ts";
import type { Chat } from "./chat.ts";
import { submit } from "./submissions.ts";

interface Entry {
  id: string;
  chatId: string;
  message: Wake;
  status: "queued" | "claimed" | "completed" | "failed" | "canceled";
  error?: string;
  createdAt: number;
}

/** Messages for a device that is away. They go out once it is there and their chat is free. */
export class WakeQueue {
  #entries: Entry[] = [];
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
    account.chats.onRemove.push(({ id }) => {
      this.#entries = this.#entries.filter(({ chatId }) => chatId !== id);
    });
    account.chats.onEnd.push((chat, ended) => {
      this.#settle(chat, ended);
      this.deliver();
    });
  }

  items(chatId: string): object[] {
    return this.#entries
      .filter((entry) => entry.chatId === chatId)
      .map((entry, order) => this.#present(entry, order));
  }

  add(chat: Chat, message: Wake): object {
    for (const one of message.attachmentIds) this.#account.attachments.committed(chat.id, one);
    const known = this.#entries.find(
      (entry) => entry.message.clientMessageId === message.clientMessageId,
    );
    const entry = known ?? {
      id: crypto.randomUUID(),
      chatId: chat.id,
      message,
      status: "queued" as const,
      createdAt: this.#account.time.now(),
    };
    if (!known) this.#entries.push(entry);
    this.#account.pages.changed();
    const item = this.#present(entry, this.items(chat.id).length - 1);
    this.deliver();
    return item;
  }

  /** Those that are named come first, in this order. */
  sort(ids: readonly string[]): void {
    const place = ({ id }: Entry) => (ids.includes(id) ? ids.indexOf(id) : ids.length);
    this.#entries = this.#entries.toSorted((one, other) => place(one) - place(other));
    this.#account.pages.changed();
  }

  cancel(id: string): void {
    const entry = this.#entries.find((one) => one.id === id);
    if (entry?.status === "queued") entry.status = "canceled";
    this.#account.pages.changed();
  }

  /** Sends what can go out now. */
  deliver(): void {
    for (const entry of this.#entries) {
      const { message, chatId, status } = entry;
      const chat = this.#account.chats.list.find(chatId);
      const isAwaited = status === "queued" && this.#isThere(message);
      if (!isAwaited || !chat || chat.running) continue;
      entry.status = "claimed";
      try {
        submit(this.#account, chatId, message);
      } catch (error) {
        Object.assign(entry, { status: "failed", error: (error as Error).message });
      }
      this.#account.pages.changed();
    }
  }

  #isThere({ browserDeviceId, targetDeviceId, requiredCapability }: Wake): boolean {
    const deviceId = browserDeviceId ?? targetDeviceId;
    return this.#account.bridges.all.some(({ deviceId: id, description }) => {
      const capabilities: readonly string[] = description.capabilities;
      const isAble = !requiredCapability || capabilities.includes(requiredCapability);
      return isAble && (!deviceId || id === deviceId);
    });
  }

  #settle(chat: Chat, { clientMessageId, status, error }: SessionTurn): void {
    const entry = this.#entries.find(
      (one) => one.chatId === chat.id && one.message.clientMessageId === clientMessageId,
    );
    if (entry?.status !== "claimed") return;
    entry.status = status === "completed" ? "completed" : "failed";
    if (error) entry.error = error;
  }

  #present({ id, chatId, message, status, error, createdAt }: Entry, order: number): object {
    const { text, displayText, requiresBrowser, sourceTurnId, attachmentIds } = message;
    const attachments = attachmentIds.map((one) =>
      this.#account.attachments.committed(chatId, one),
    );
    const told = { id, status, text, displayText, attachments, error, requiresBrowser };
    return { ...told, sourceTurnId, order, createdAt };
  }
}

const id = recordIdSchema;
const wake = z.strictObject({
  ...turnSubmission.shape,
  requiresBrowser: z.boolean(),
  browserDeviceId: z.optional(id),
  requiredCapability: z.optional(z.string()),
  sourceTurnId: z.optional(id),
});
type Wake = z.infer<typeof wake>;

const place = "/v1/sessions/:chat/wake-queue";
export const wakeRoutes = [
  route(`GET ${place}`, {}, ({ account, ids }) => ({
    items: account.wakes.items(account.chats.get(ids.chat).id),
  })),
  route(`POST ${place}`, { body: wake }, ({ account, ids, body }) => {
    const chat = account.chats.get(ids.chat);
    return account.wakes.add(chat, body);
  }),
  route(
    `PATCH ${place}`,
    { body: z.strictObject({ order: z.array(id) }) },
    ({ account, ids, body }) => {
      const { id: chatId } = account.chats.get(ids.chat);
      account.wakes.sort(body.order);
      return { items: account.wakes.items(chatId) };
    },
  ),
  route(`DELETE ${place}/:entry`, {}, ({ account, ids }) => account.wakes.cancel(ids.entry)),
];

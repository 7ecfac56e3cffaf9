import type { SessionSummary } from "@zundra/protocol/session";
import { Refusal } from "../transport/refusal.ts";
import type { Chat } from "./chat.ts";

const pageLength = 200;

/** An account's chats, in the order in which they changed. */
export class ChatList {
  readonly #chats = new Map<string, { chat: Chat; change: number }>();
  readonly #removed = new Map<string, number>();
  #changes = 0;
  #age = 0;

  get all(): Chat[] {
    return [...this.#chats.values()].map(({ chat }) => chat);
  }

  find(id: string): Chat | undefined {
    return this.#chats.get(id)?.chat;
  }

  get(id: string): Chat {
    const chat = this.find(id);
    if (!chat) throw new Refusal(404, "session_not_found");
    return chat;
  }

  /** The chat is new, or another one than before. */
  touch(chat: Chat): void {
    this.#removed.delete(chat.id);
    this.#chats.set(chat.id, { chat, change: (this.#changes += 1) });
  }

  remove(id: string): void {
    this.#chats.delete(id);
    this.#removed.set(id, (this.#changes += 1));
  }

  /** The service begins to count anew: all cursors given out are outdated. */
  outdateCursors(): void {
    this.#age += 1;
  }

  /** First the chats that changed since the cursor, then those that are gone. */
  page(cursor = ""): { chats: SessionSummary[]; removed: string[]; cursor: string; more: boolean } {
    const [changed, gone] = this.#read(cursor);
    const chats = [...this.#chats.values()]
      .filter(({ change }) => change > changed)
      .toSorted((one, other) => one.change - other.change);
    const shown = chats.slice(0, pageLength);
    const removed = [...this.#removed].filter(([, change]) => change > gone);
    const rest = removed.slice(0, pageLength - shown.length);
    const next = [shown.at(-1)?.change ?? changed, rest.at(-1)?.[1] ?? gone, this.#age];
    return {
      chats: shown.map(({ chat }) => chat.summary),
      removed: rest.map(([id]) => id),
      cursor: Buffer.from(JSON.stringify(next)).toString("base64url"),
      more: shown.length + rest.length < chats.length + removed.length,
    };
  }

  #read(cursor: string): [changed: number, gone: number] {
    if (!cursor) return [0, 0];
    try {
      const [changed, gone, age] = JSON.parse(Buffer.from(cursor, "base64url").toString());
      if (age === this.#age && changed <= this.#changes) return [changed, gone];
    } catch {
      // Not one of ours.
    }
    throw new Refusal(400, "invalid_cursor");
  }
}

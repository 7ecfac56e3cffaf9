import type { TurnRecord } from "@zundra/protocol/records/turn";
import { sizeOfTurn } from "./turn-size.ts";

/** Together, in characters, which take one or two bytes each. */
const maximumSize = 48 * 1024 * 1024;
const maximumChats = 64;

/** Keeps chats for the next visit, as many as fit. The one that wasn't used the longest goes first. */
export class ChatMemory<Held extends { readonly turns: readonly TurnRecord[] }> {
  readonly #chats = new Map<string, Held>();

  get(chatId: string): Held | undefined {
    return this.#chats.get(chatId);
  }

  /** The chat is in use now. */
  keep(chatId: string, chat: Held): void {
    this.#chats.delete(chatId);
    this.#chats.set(chatId, chat);
  }

  delete(chatId: string): void {
    this.#chats.delete(chatId);
  }

  clear(): void {
    this.#chats.clear();
  }

  /** Lets go of what is too much, but not of the chat that was used last. */
  trim(): void {
    let room = maximumSize;
    const newestFirst = [...this.#chats].toReversed();
    for (const [place, [chatId, { turns }]] of newestFirst.entries()) {
      for (const turn of turns) room -= sizeOfTurn(turn);
      if (place > 0 && (room < 0 || place >= maximumChats)) this.#chats.delete(chatId);
    }
  }
}

import type { OpenWindow } from "../open-windows.ts";
import type { ChatStore } from "../workbench/chats/chat-store.ts";

/** Which window made a chat. Until it has a turn, the chat is part of what is being written there. */
export class ChatOwners {
  readonly #owners = new Map<string, OpenWindow>();
  readonly #store: Pick<ChatStore, "summary">;

  constructor(store: Pick<ChatStore, "summary">) {
    this.#store = store;
  }

  created(chatId: string, window: OpenWindow): void {
    this.#owners.set(chatId, window);
  }

  /** Also after the window was closed. */
  has(chatId: string): boolean {
    return this.#owners.has(chatId);
  }

  forget(chatId: string): void {
    this.#owners.delete(chatId);
  }

  checkDeletion(
    chatId: string,
    window: OpenWindow,
    refusal = "This draft belongs to another window. Open it before removing it.",
  ): void {
    const owner = this.#owners.get(chatId);
    const isOthers = owner !== undefined && owner !== window;
    if (isOthers && !this.#store.summary(chatId)?.turnCount) throw new Error(refusal);
  }
}

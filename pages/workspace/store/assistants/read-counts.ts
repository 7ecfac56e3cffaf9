import { isBotChatId } from "@zundra/protocol/chat-list";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { ChatRow } from "../snapshot.ts";
import type { WorkspaceState } from "../workspace-state.ts";

const name = "readTurnCounts.v1";
const maximumChats = 64;

/** How much of each assistant's conversation the user has seen, so that the rest can be counted. */
export class ReadCounts {
  readonly #stored: StoredSettings;
  #counts: ReadonlyMap<string, number> | undefined;

  constructor({ state, stored }: { state: WorkspaceState; stored: StoredSettings }) {
    this.#stored = stored;
    state.addRule({
      act: ({ selected, chat, windowActive }) => {
        const isSeen = chat && chat.id === selected && windowActive !== false;
        if (isSeen && isBotChatId(selected)) this.#seen(chat.id, chat.turnCount);
      },
    });
  }

  readonly unreadCount = ({ id, unread, turnCount }: ChatRow): number =>
    unread ? Math.max(1, turnCount - (this.#known.get(id) ?? 0)) : 0;

  forgetAccount(): void {
    this.#counts = undefined;
  }

  get #known(): ReadonlyMap<string, number> {
    this.#counts ??= new Map(
      Object.entries(this.#stored.read(name) ?? {}).filter(([, count]) => Number.isFinite(count)),
    );
    return this.#counts;
  }

  #seen(chatId: string, turnCount: number | undefined): void {
    if (turnCount === undefined || this.#known.get(chatId) === turnCount) return;
    const others = [...this.#known].filter(([id]) => id !== chatId);
    this.#counts = new Map([[chatId, turnCount] as const, ...others].slice(0, maximumChats));
    this.#stored.save(name, Object.fromEntries(this.#counts));
  }
}

import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { ChatRow, OpenChat } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { tryUntilDone } from "../try-until-done.ts";
import { ChatMemory } from "./chat-memory.ts";
import type { ChatFields, ChatOverlay } from "./chat-overlay.ts";
import { HeldChat, type ReadChat } from "./held-chat.ts";

type EventOf<Type extends WorkbenchEvent["type"]> = Extract<WorkbenchEvent, { type: Type }>;

/** As many as are drawn at first. */
const newestTurns = 35;

export interface RecordsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  /** What overlays make of a chat's row has changed. */
  rowChanged: (chatId: string) => void;
  /** A chat is being read: its requests come with it. */
  readingRequests: (chatId: string) => (requests: readonly PendingRequest[]) => void;
}

/**
 * The chats that the page has read, and how they go on. The snapshot's `chat` is always what comes out
 * here for the selected one: nobody else commits it.
 */
export class Records {
  readonly #options: RecordsOptions;
  readonly #held = new ChatMemory<HeldChat>();
  readonly #overlays: ChatOverlay[] = [];
  /** Chats that are being read once more, because something was missed. */
  readonly #rereading = new Set<string>();
  readonly #warming = new Set<string>();
  /** When events last told of a chat what couldn't be added to it, since it was still to be read. */
  readonly #missedAt = new Map<string, number>();
  #revision = 0;

  constructor(options: RecordsOptions) {
    this.#options = options;
    options.state.addRule({
      settle: ({ selected, chat, chats }, before, patch) => {
        const isOther = selected !== before.selected;
        if (selected === null) return isOther && !patch.chat ? { chat: null } : undefined;
        const own = chat?.id === selected ? chat : undefined;
        const shown = this.get(selected) ?? own ?? (isOther ? withoutTurns(chats, selected) : null);
        return shown === chat ? undefined : { chat: shown };
      },
      act: ({ selected }, before) => {
        if (selected === before.selected) return;
        options.api?.chats?.shown?.(selected);
        const left = this.#held.get(before.selected ?? "");
        if (left) left.isFollowed = false;
        const shown = this.#held.get(selected ?? "");
        if (selected !== null && shown) {
          shown.isFollowed = !shown.isRunning;
          this.#held.keep(selected, shown);
        }
        this.#held.trim();
      },
    });
  }

  /** Note it before asking for a chat: what happens afterwards is newer than the answer. */
  get revision(): number {
    return this.#revision;
  }

  /** The chat as it is shown, if it has been read. */
  readonly get = (chatId: string): OpenChat | undefined =>
    this.#held.get(chatId)?.shown(this.#overlays);

  /** The turns as the main process told them, without what the page adds. */
  readonly told = (chatId: string): readonly TurnRecord[] | undefined =>
    this.#held.get(chatId)?.turns;

  readonly addOverlay = (overlay: ChatOverlay): void => void this.#overlays.push(overlay);

  /** What overlays make of a chat's own fields. */
  readonly overlaid = <Chat extends ChatFields>(chat: Chat): Chat =>
    this.#overlays.reduce((shown, overlay) => {
      const changes = overlay.fields?.(shown);
      return changes ? { ...shown, ...changes } : shown;
    }, chat);

  /** Shows anew what the overlays make of the chat. */
  readonly refresh = (chatId: string): void => {
    this.#held.get(chatId)?.refresh();
    this.#options.rowChanged(chatId);
    if (this.#isSelected(chatId)) this.#options.state.commit({});
  };

  /**
   * Reads the chat: resolves with its newest turns, and goes on with all others that aren't here yet.
   * Rejects when it can't be read.
   */
  readonly read = async (chatId: string): Promise<void> => {
    await this.#ask(chatId, { newest: newestTurns });
    if (this.#isSelected(chatId)) this.whole(chatId).catch(() => undefined);
  };

  /** Resolves when all turns of the chat are here. */
  readonly whole = async (chatId: string): Promise<void> => {
    if (!this.#held.get(chatId)?.isWhole) await this.#ask(chatId);
  };

  /** Takes a chat that the main process answered with, whole. Gives it as it is shown. */
  readonly receive = (chat: ChatRecord, askedAt: number): OpenChat => {
    this.#take({ chat, turnCount: chat.turns.length }, askedAt);
    return this.get(chat.id) ?? chat;
  };

  /** The main process has confirmed a change that no event has told yet. */
  readonly confirm = (chatId: string, changes: Partial<ChatSummary>): void =>
    this.#held.get(chatId)?.confirm(changes);

  /** Reads chats that will soon be opened. What can't be read is read then. */
  readonly warmChats = async (chatIds: readonly string[]): Promise<void> => {
    const missing = chatIds.filter((id) => !this.#held.get(id) && !this.#warming.has(id));
    const reads = missing.map(async (chatId) => {
      this.#warming.add(chatId);
      await this.#ask(chatId, { newest: newestTurns }).catch(() => undefined);
      this.#warming.delete(chatId);
    });
    await Promise.all(reads);
  };

  /** `isLate`: something newer was told before. */
  readonly chatUpdated = (
    { chatId, chat, turn }: EventOf<"chat-updated">,
    isLate = false,
  ): void => {
    this.#revision += 1;
    const held = this.#held.get(chatId);
    if (held) this.#settle(chatId, held.updated({ chat, turn, isLate }, this.#revision));
    else this.#missedAt.set(chatId, this.#revision);
  };

  readonly turnChanged = ({ chatId, turnId, ...news }: EventOf<"turn-changed">): void => {
    this.#revision += 1;
    const held = this.#held.get(chatId);
    if (held?.isFollowed) this.#settle(chatId, held.continues(turnId, news, this.#revision));
    else this.#missedAt.set(chatId, this.#revision);
  };

  /** News have come in the wrong order: nobody knows what is missing. */
  readonly missed = (chatId: string): void => {
    this.#revision += 1;
    this.#missedAt.set(chatId, this.#revision);
    if (this.#held.get(chatId)) this.#settle(chatId, false);
  };

  readonly forget = (chatId: string): void => {
    this.#revision += 1;
    this.#held.delete(chatId);
  };

  forgetAccount(): void {
    this.#held.clear();
    this.#missedAt.clear();
    this.#rereading.clear();
    this.#warming.clear();
  }

  #isSelected(chatId: string): boolean {
    return this.#options.state.getSnapshot().selected === chatId;
  }

  async #ask(chatId: string, options?: { newest: number }): Promise<void> {
    const { api, state, readingRequests } = this.#options;
    const isSameAccount = state.noteAccount();
    const askedAt = this.#revision;
    const wasSelected = this.#isSelected(chatId);
    const takeRequests = readingRequests(chatId);
    const answer = await api?.chats?.get?.(chatId, options);
    if (!answer || !isSameAccount()) return;
    takeRequests(answer.requests);
    this.#take(answer, askedAt, wasSelected);
  }

  #take(answer: ReadChat, askedAt: number, wasSelected = false): void {
    const { id } = answer.chat;
    const known = this.#held.get(id);
    const held = known ?? new HeldChat(answer);
    const isConsistent = !known || known.read(answer, askedAt);
    // Whoever opens the chat later reads it again.
    const isComplete = !this.#isSelected(id) || (this.#missedAt.get(id) ?? 0) <= askedAt;
    held.isFollowed = this.#isSelected(id) && (held.isFollowed || wasSelected || !held.isRunning);
    this.#held.keep(id, held);
    this.#settle(id, isConsistent && isComplete);
  }

  /** After a change: shows it, and reads again where something was missed. */
  #settle(chatId: string, isComplete: boolean): void {
    if (this.#isSelected(chatId)) this.#options.state.commit({});
    if (isComplete) return;
    // An answer that is on its way already doesn't know it, either.
    this.#missedAt.set(chatId, this.#revision);
    if (!this.#isSelected(chatId)) this.#held.delete(chatId);
    else if (!this.#rereading.has(chatId)) void this.#reread(chatId);
  }

  /** Nobody else would notice that the page shows an old state: tries until it works, or the chat is left. */
  async #reread(chatId: string): Promise<void> {
    const { state } = this.#options;
    const isSameAccount = state.noteAccount();
    const isNeeded = () => isSameAccount() && !state.isClosed && this.#isSelected(chatId);
    const readAgain = async () => {
      const askedAt = this.#revision;
      await this.read(chatId);
      if ((this.#missedAt.get(chatId) ?? 0) > askedAt)
        throw new Error("More was missed meanwhile.");
    };
    this.#rereading.add(chatId);
    await readAgain().catch(() => tryUntilDone(readAgain, isNeeded));
    if (isSameAccount()) this.#rereading.delete(chatId);
  }
}

/** What the list knows of a chat that is still to be read. */
function withoutTurns(chats: readonly ChatRow[], chatId: string): OpenChat | null {
  const row = chats.find(({ id }) => id === chatId);
  return row ? { ...row, turns: [] } : null;
}

import { isBotChatId, isChatActive } from "@zundra/protocol/chat-list";
import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { NewestRequest } from "../newest-request.ts";
import { Steps } from "../steps.ts";
import type { Records } from "../records/records.ts";
import type { ChatRow } from "../snapshot.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { ChatRows, sortedRows, withRow } from "./chat-rows.ts";
import { ChatWrites } from "./chat-writes.ts";
import { movedBeside, withFirst } from "./pin-order.ts";

/** What a chat is until something was done in it. */
export const newChatTitle = "New chat";

/** An empty chat this old, in milliseconds, was left behind by a page that is gone. */
const orphanAge = 3_600_000;

export interface ChatListOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  notifyError: (error: unknown) => void;
  ui: Pick<Ui, "setUi">;
  records: Records;
  /** The chat only holds the attachments of a message that wasn't sent yet. */
  isStaged: (chatId: string) => boolean;
}

/** The rows of all chats, what the user changes in them, and the order of what is pinned. */
export class ChatList {
  readonly #options: ChatListOptions;
  readonly #rows = new ChatRows();
  readonly #writes: ChatWrites;
  readonly #reads = new NewestRequest();
  #reading: Promise<void> | undefined;
  /** The list couldn't be read. */
  #isOutdated = false;
  /** Chats that the user has deleted; the main process may still refuse. */
  readonly #deleting = new Set<string>();
  readonly #orphans = new Set<string>();

  constructor(options: ChatListOptions) {
    this.#options = options;
    const { api, state, stored, records } = options;
    this.#writes = new ChatWrites({
      stored,
      update: async (chatId, changes) => {
        const update = api?.chats?.update;
        if (!update) throw new Error("This chat can't be changed here.");
        const askedAt = this.#rows.revision;
        const summary = await update(chatId, changes);
        return this.#rows.isNewerThan(chatId, askedAt) ? undefined : summary;
      },
      isSameAccount: state.noteAccount,
      confirmed: (chatId, values) => {
        records.confirm(chatId, values);
        this.#rows.confirm(chatId, values);
      },
      refresh: records.refresh,
    });
    records.addOverlay({ fields: ({ id }) => this.#writes.fields(id) });
  }

  /** Shows the chats that there were last time, until they are read. */
  readonly showKept = (rows: readonly ChatRow[]): void => {
    for (const row of rows) this.#rows.read(row, 0);
    this.#show();
  };

  /** Reads all chats anew. Rejects when they can't be read. */
  readonly refreshList = (): Promise<void> => {
    const reading = this.#read();
    this.#reading = reading;
    reading.then(
      () => (this.#isOutdated = false),
      () => (this.#isOutdated = true),
    );
    return reading;
  };

  /** Takes rows that have come or changed elsewhere. All others are as they were. */
  readonly rowsUpdated = (rows: readonly ChatRow[]): void => {
    // What is newer here, or was deleted, may be so for this page alone.
    const doubtful = rows.filter((row) => this.#rows.isDeleted(row.id) || !this.#rows.told(row));
    this.#show();
    if (doubtful.length > 0 || this.#isOutdated) this.refreshList().catch(() => undefined);
  };

  /** Shows a change at once and writes it. Takes it back, tells why and rejects when that fails. */
  readonly updateChatMetadata = async (chatId: string, changes: ChatChanges): Promise<void> => {
    const { api, state, notifyError } = this.#options;
    if (!api || this.#deleting.has(chatId)) return;
    const isSameAccount = state.noteAccount();
    try {
      await this.#writes.write(chatId, changes);
    } catch (error) {
      if (isSameAccount()) notifyError(error);
      throw error;
    }
  };

  /** Resolves when nothing is to be written for the chat any more; rejects as soon as a write fails. */
  readonly written = (chatId: string): Promise<void> => this.#writes.settled(chatId);

  /** Agent or model of the chat may not be what the page shows. */
  readonly isSelectionUnconfirmed = (chatId: string): boolean => this.#writes.isUnconfirmed(chatId);

  readonly renameChat = (chatId: string, title: string): Promise<void> =>
    this.updateChatMetadata(chatId, { title: title.trim() || "Untitled chat" });

  readonly togglePin = async (chatId: string): Promise<void> => {
    const { state, ui } = this.#options;
    const isSameAccount = state.noteAccount();
    const pinned = !this.#row(chatId)?.pinned;
    const entry = `chat:${chatId}`;
    if (pinned) {
      const others = this.#orderWithAll().filter((other) => other !== entry);
      ui.setUi({ pinnedOrder: [...others, entry] });
    }
    try {
      await this.updateChatMetadata(chatId, { pinned });
    } finally {
      // Its place goes last: an unpinned chat that comes back has it still.
      if (isSameAccount() && !this.#row(chatId)?.pinned) this.#forgetPlace(entry);
    }
  };

  readonly toggleUnread = async (chatId: string): Promise<void> => {
    const row = this.#row(chatId);
    if (row && !isChatActive(row)) await this.updateChatMetadata(chatId, { unread: !row.unread });
  };

  readonly markAllRead = async (): Promise<void> => {
    const unread = this.#snapshot.chats.filter((chat) => chat.unread);
    await Promise.allSettled(unread.map(({ id }) => this.#markRead(id)));
  };

  /** The user sees the chat. Nobody hears of it when that can't be written. */
  readonly seen = (chatId: string): void => {
    if (this.#row(chatId)?.unread) this.#markRead(chatId).catch(() => undefined);
  };

  /** The account's other devices know already whether the chat was read. */
  readonly marked = (chatId: string, unread: boolean): void => {
    const { records } = this.#options;
    records.confirm(chatId, { unread });
    this.#rows.confirm(chatId, { unread });
    records.refresh(chatId);
  };

  readonly toggleProjectPin = (projectId: string): void => {
    const { pinnedProjects, pinnedOrder } = this.#snapshot;
    if (pinnedProjects.includes(projectId)) this.forgetProjectGroup(projectId);
    else {
      this.#options.ui.setUi({
        pinnedProjects: [...pinnedProjects, projectId],
        pinnedOrder: [...pinnedOrder, `project:${projectId}`],
      });
    }
  };

  readonly forgetProjectGroup = (projectId: string): void => {
    const { pinnedProjects } = this.#snapshot;
    if (pinnedProjects.includes(projectId)) {
      const others = pinnedProjects.filter((id) => id !== projectId);
      this.#options.ui.setUi({ pinnedProjects: others });
    }
    this.#forgetPlace(`project:${projectId}`);
  };

  /** `entry`, `target` and `group` are "chat:" or "project:" and an id. */
  readonly reorderPinned = (
    entry: string,
    target: string,
    side: "before" | "after",
    group: readonly string[],
  ): void => {
    const moved = movedBeside(group, entry, target, side);
    if (moved !== group) this.setPinnedOrder(moved);
  };

  readonly setPinnedOrder = (order: readonly string[]): void => {
    const pinnedOrder = withFirst(this.#snapshot.pinnedOrder, order);
    this.#options.ui.setUi({ pinnedOrder, pinSort: "manual" });
  };

  /** Leaves the chat out until the returned function brings it back. */
  readonly hide = (chatId: string): (() => void) => {
    this.#deleting.add(chatId);
    this.refreshRow(chatId);
    return () => {
      this.#deleting.delete(chatId);
      this.refreshRow(chatId);
    };
  };

  readonly isDeleting = (chatId: string): boolean => this.#deleting.has(chatId);

  /** Whether there is such a chat. Where the page knows of none it asks; rejects when nobody can tell. */
  readonly isThere = async (chatId: string): Promise<boolean> => {
    if (!this.#rows.get(chatId) && !this.isGone(chatId)) {
      await this.#options.api?.chats?.catchUp?.();
      await this.refreshList();
    }
    return this.#rows.get(chatId) !== undefined && !this.#deleting.has(chatId);
  };

  /** Nobody can open the chat any more. */
  readonly isGone = (chatId: string): boolean =>
    this.#deleting.has(chatId) || this.#rows.isDeleted(chatId);

  /** `isLate`: something newer was told before. */
  readonly chatUpdated = (
    { chat }: Extract<WorkbenchEvent, { type: "chat-updated" }>,
    isLate = false,
  ): void => {
    if (this.#rows.updated(chat, isLate)) this.refreshRow(chat.id);
    else this.refreshList().catch(() => undefined);
  };

  readonly chatDeleted = (chatId: string): void => {
    this.#rows.delete(chatId);
    this.#options.stored.forgetChat(chatId);
    this.#deleting.delete(chatId);
    this.refreshRow(chatId);
    this.#forgetPlace(`chat:${chatId}`);
  };

  /** Takes what the main process has answered about a chat that was made or changed. */
  readonly receive = (chat: ChatSummary): void => {
    this.#rows.updated(chat);
    this.refreshRow(chat.id);
  };

  /** Shows the chat's row as it is now. */
  readonly refreshRow = (chatId: string): void => {
    const { chats } = this.#snapshot;
    const row = this.#rows.get(chatId);
    const now = withRow(chats, chatId, row && this.#shown(row));
    if (now !== chats) this.#options.state.commit({ chats: now });
  };

  forgetAccount(): void {
    this.#reads.overtake();
    this.#reading = undefined;
    this.#isOutdated = false;
    this.#rows.clear();
    this.#writes.forgetAccount();
    this.#deleting.clear();
    this.#orphans.clear();
  }

  get #snapshot() {
    return this.#options.state.getSnapshot();
  }

  #row(chatId: string): ChatRow | undefined {
    return this.#snapshot.chats.find(({ id }) => id === chatId);
  }

  #markRead(chatId: string): Promise<void> {
    return this.#writes.write(chatId, { unread: false });
  }

  async #read(): Promise<void> {
    const { api } = this.#options;
    const isNewest = this.#reads.begin();
    const askedAt = this.#rows.revision;
    const rows = await api?.chats?.list?.(true);
    // Whoever waited for this one waits for the newer one.
    if (!isNewest()) return this.#reading;
    if (!rows) return undefined;
    const steps = new Steps();
    // What comes in order is sorted at once when it is shown.
    for (const row of sortedRows(rows)) {
      if (steps.isOver) {
        await steps.next();
        if (!isNewest()) return this.#reading;
      }
      this.#rows.read(row, askedAt);
    }
    this.#rows.keepOnly(rows, askedAt);
    this.#show();
    this.#deleteOrphans();
    return undefined;
  }

  #show(): void {
    const { chats } = this.#snapshot;
    const now = this.#allShown();
    const isSame = now.length === chats.length && now.every((row, at) => row === chats[at]);
    if (!isSame) this.#options.state.commit({ chats: now });
    this.#pinAll();
  }

  #allShown(): ChatRow[] {
    const shown = this.#rows.all().map((row) => this.#shown(row));
    return sortedRows(shown.filter((row) => row !== undefined));
  }

  /** The row as the list shows it. A chat in which nothing was done yet isn't listed. */
  #shown(row: ChatRow): ChatRow | undefined {
    const shown = this.#options.records.overlaid(row);
    return this.#deleting.has(row.id) || this.#isUnstarted(shown) ? undefined : shown;
  }

  #isUnstarted(row: ChatRow): boolean {
    const { id, title, turnCount, threadId, status } = row;
    // An assistant is there before anybody talks to it.
    if (turnCount > 0 || threadId || row.scheduledTaskCount > 0 || isBotChatId(id)) return false;
    const isMarked = title !== newChatTitle || row.pinned || row.archived;
    return !isMarked && (status === "idle" || this.#options.isStaged(id));
  }

  /** Empty chats that nobody will come back to. What can't be deleted now is tried again next time. */
  #deleteOrphans(): void {
    const { api, isStaged } = this.#options;
    const oldest = Date.now() - orphanAge;
    for (const row of this.#rows.all()) {
      if (!this.#isUnstarted(row)) continue;
      const { id, hasSavedDraft, createdAt } = row;
      const isKept = hasSavedDraft || isStaged(id) || id === this.#snapshot.selected;
      const isNew = Date.parse(createdAt) > oldest;
      if (isKept || isNew || this.#orphans.has(id)) continue;
      this.#orphans.add(id);
      const forget = () => this.#orphans.delete(id);
      api?.chats?.delete?.(id, { onlyEmptyDraft: true }).then((gone) => gone || forget(), forget);
    }
  }

  #forgetPlace(entry: string): void {
    const { pinnedOrder } = this.#snapshot;
    if (!pinnedOrder.includes(entry)) return;
    this.#options.ui.setUi({ pinnedOrder: pinnedOrder.filter((other) => other !== entry) });
  }

  /** Every pinned chat has its place in the order. */
  #pinAll(): void {
    const pinnedOrder = this.#orderWithAll();
    if (pinnedOrder.length > this.#snapshot.pinnedOrder.length)
      this.#options.ui.setUi({ pinnedOrder });
  }

  #orderWithAll(): readonly string[] {
    const { chats, pinnedOrder } = this.#snapshot;
    const pinned = chats.filter((chat) => chat.pinned && !chat.archived);
    const missing = pinned.map(({ id }) => `chat:${id}`).filter((id) => !pinnedOrder.includes(id));
    return missing.length > 0 ? [...pinnedOrder, ...missing] : pinnedOrder;
  }
}

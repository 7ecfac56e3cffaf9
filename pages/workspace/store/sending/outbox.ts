import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { newChatTitle } from "../chat-list/chat-list.ts";
import type { ComposerSession } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import type { Drafts } from "../drafts/drafts.ts";
import type { ChatFields } from "../records/chat-overlay.ts";
import type { Records } from "../records/records.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { ComingRows } from "./coming-rows.ts";
import { comingChat, comingChatId, type Outgoing, titleAfter } from "./outgoing.ts";

export interface OutboxOptions {
  state: WorkspaceState;
  records: Records;
  drafts: Pick<Drafts, "addSource" | "persistDrafts" | "move">;
  composer: Pick<Composer, "session" | "arrived">;
}

/** Hears once what became of a message. */
type Listener = (fate: "arrived" | "withdrawn") => void;

/**
 * The messages that are on their way. Each is shown as the last turn of its chat, or at the end of its queue, and
 * kept with the drafts, until the main process tells what it became.
 */
export class Outbox {
  readonly #options: OutboxOptions;
  readonly #messages = new Map<string, Outgoing>();
  readonly #listeners = new Map<string, Listener>();
  readonly #comingChats = new WeakMap<Outgoing, ChatRecord>();
  readonly #rows = new ComingRows();

  constructor(options: OutboxOptions) {
    this.#options = options;
    const { state, records, drafts, composer } = options;
    drafts.addSource(() => this.#all().map(({ draft }) => draft));
    records.addOverlay({ fields: this.#fields, turns: this.#turns });
    state.addRule({
      // A new message has no chat yet: the page shows one all the same.
      settle: ({ selected, chat }) => {
        if (selected !== null) return undefined;
        const own = this.#comingChat(composer.session);
        if (own) return own === chat ? undefined : { chat: own };
        return chat?.id === comingChatId ? { chat: null } : undefined;
      },
    });
    state.addRule({
      settle: ({ selected, queueState: shown }) => {
        if (selected === null) return undefined;
        const coming = this.#all().filter(({ waits, chatId }) => waits && chatId === selected);
        const queueState = this.#rows.added(shown, selected, coming);
        return queueState && { queueState };
      },
    });
  }

  /** What was sent from a composer last to become a turn, and is still on its way. */
  of(session: ComposerSession): Outgoing | undefined {
    return this.#turnsToBe().findLast((message) => message.session === session);
  }

  /** In a chat. */
  in(chatId: string): Outgoing | undefined {
    return this.#turnsToBe().findLast((message) => message.chatId === chatId);
  }

  /** It hasn't arrived, and nobody has taken it back. */
  has({ id }: { id: string }): boolean {
    return this.#messages.has(id);
  }

  add(message: Outgoing, listener: Listener): void {
    this.#messages.set(message.id, message);
    this.#listeners.set(message.id, listener);
    this.#refresh(message);
  }

  /** Takes back what hasn't left yet. False when there is nothing of the kind. */
  withdraw(session: ComposerSession): boolean {
    const message = this.of(session);
    if (!message || message.isSubmitted) return false;
    const behind = this.#all().filter((other) => other.session === session);
    // Each comes to stand before those that were written after it.
    for (const each of behind.toReversed()) {
      const listener = this.#listeners.get(each.id);
      this.#options.drafts.move(() => {
        this.remove(each);
        listener?.("withdrawn");
      });
    }
    return true;
  }

  change(message: Outgoing, changes: Partial<Omit<Outgoing, "id" | "session">>): void {
    Object.assign(message, changes);
    const { chatId, draft } = message;
    if (chatId && draft.submissionChatId !== chatId) {
      message.draft = { ...draft, submissionChatId: chatId };
    }
    this.#refresh(message);
  }

  remove(message: Outgoing): void {
    this.#listeners.delete(message.id);
    if (this.#messages.delete(message.id)) this.#refresh(message);
  }

  /** What stands in the chat since it couldn't be sent makes room. */
  takeFailed(chatId: string): Outgoing | undefined {
    const message = this.in(chatId);
    if (message?.turn.status !== "failed") return undefined;
    this.remove(message);
    return message;
  }

  readonly chatUpdated = ({ turn }: Extract<WorkbenchEvent, { type: "chat-updated" }>): void => {
    if (turn?.clientMessageId) this.#arrived(turn.clientMessageId);
  };

  /** Also a message that was to become a turn waits there, if another one was faster. */
  readonly queueUpdated = ({ state }: Extract<WorkbenchEvent, { type: "queue-updated" }>): void => {
    for (const { id } of state.items) this.#arrived(id);
  };

  forgetAccount(): void {
    this.#messages.clear();
    this.#listeners.clear();
  }

  #arrived(id: string): void {
    const message = this.#messages.get(id);
    const listener = this.#listeners.get(id);
    if (message) this.remove(message);
    listener?.("arrived");
    // It may have come back as one of which nobody knew.
    this.#options.composer.arrived(id);
  }

  #all(): Outgoing[] {
    return [...this.#messages.values()];
  }

  #turnsToBe(): Outgoing[] {
    return this.#all().filter(({ waits }) => !waits);
  }

  #refresh({ chatId, waits }: Outgoing): void {
    const { state, records, drafts } = this.#options;
    if (chatId && !waits) records.refresh(chatId);
    else state.commit({});
    void drafts.persistDrafts();
  }

  #comingChat(session: ComposerSession): ChatRecord | undefined {
    const message = this.of(session);
    if (!message || message.chatId) return undefined;
    const chat = this.#comingChats.get(message) ?? comingChat(message);
    this.#comingChats.set(message, chat);
    return chat;
  }

  /** What is to be shown at the end of the chat. */
  #shownIn(chatId: string): Outgoing | undefined {
    const message = this.#messages.size > 0 ? this.in(chatId) : undefined;
    const { id, replaces } = message ?? {};
    const told = message && this.#options.records.told(chatId);
    const isTold = told?.some((turn) => turn.clientMessageId === id || turn.id === replaces);
    return isTold ? undefined : message;
  }

  readonly #fields = ({ id, title, status }: Readonly<ChatFields>) => {
    const turn = this.#shownIn(id)?.turn;
    if (!turn) return undefined;
    const hasFailed = turn.status === "failed";
    return {
      ...(!isChatActive({ status }) && { status: hasFailed ? "error" : "running" }),
      ...(!hasFailed && { unread: false }),
      ...(title === newChatTitle && { title: titleAfter(turn) }),
    } satisfies Partial<ChatFields>;
  };

  readonly #turns = (turns: readonly TurnRecord[], chatId: string): readonly TurnRecord[] => {
    const turn = this.#shownIn(chatId)?.turn;
    return turn ? [...turns, turn] : turns;
  };
}

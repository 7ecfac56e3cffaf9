import type { EventArguments, EventChannel } from "@zundra/protocol/page-api/types";
import type { ShellWindow } from "@zundra/shell/desktop-shell";
import { Listeners } from "@zundra/shell/listeners";
import { PageEvent } from "@zundra/shell/page-event";
import { PageInbox } from "./page-inbox.ts";
import { t } from "./texts.ts";

/** Which of the account's saved drafts a window shows. */
export interface DraftOptions {
  /** The newest that no other window shows. */
  latest: boolean;
  /** Those of a window that was closed. */
  owner?: string;
  /** The draft to begin with; taken once. */
  key?: string;
}

/** A window of the program, and what the main process knows of it. */
export interface OpenWindow {
  readonly window: ShellWindow;
  /** The id of its page contents: unique for the run, and never used again. */
  readonly id: number;
  /** The user id of the account whose cloud workspace it shows; only such a window has one. */
  readonly account?: string | undefined;
  /** The assistant's chat that it is for, also while it shows one of the assistant's runs. */
  assistantChat?: string | undefined;
  /** The chat that it shows. */
  chatId: string | null;
  readonly drafts: DraftOptions;
  readonly inbox: PageInbox;
}

export interface NewWindow {
  window: ShellWindow;
  account?: string | undefined;
  /** Pages of workspace windows tell themselves which chat they show. */
  chatId?: string | undefined;
  drafts?: DraftOptions | undefined;
}

/** All windows of the program that are open. A window leaves by itself when it closes. */
export class OpenWindows {
  readonly #windows = new Map<number, OpenWindow>();
  readonly #focused = new Listeners<[OpenWindow]>();
  readonly #closed = new Listeners<[OpenWindow]>();
  readonly #showed = new Listeners<[OpenWindow, chatId: string]>();
  readonly onFocused = this.#focused.add;
  /** A page has begun to show a chat: another one, or the same after it was loaded anew. */
  readonly onChatShown = this.#showed.add;
  /** Whoever keeps something for a window ends it here. */
  readonly onClosed = this.#closed.add;
  #main: OpenWindow | undefined;

  /** In the order in which they were opened. */
  get all(): readonly OpenWindow[] {
    return [...this.#windows.values()].filter(({ window }) => !window.isDestroyed());
  }

  /** The windows on the local workspace. */
  get workspaceWindows(): readonly OpenWindow[] {
    return this.all.filter(({ account }) => account === undefined);
  }

  /** The workspace window that was opened or used last. */
  get main(): OpenWindow | undefined {
    return this.#main;
  }

  add({ window, account, chatId, drafts = { latest: false } }: NewWindow): OpenWindow {
    const open: OpenWindow = {
      window,
      id: window.contents.id,
      account,
      assistantChat: account && isAssistantChat(chatId) ? chatId : undefined,
      chatId: account === undefined ? null : (chatId ?? null),
      drafts: { ...drafts },
      inbox: new PageInbox(window.contents),
    };
    this.#windows.set(open.id, open);
    this.#makeMain(open);
    window.on("focus", () => {
      this.#makeMain(open);
      this.#focused.emit(open);
    });
    window.on("closed", () => this.#forget(open));
    return open;
  }

  get(contentsId: number): OpenWindow | undefined {
    return this.#windows.get(contentsId);
  }

  showChat(open: OpenWindow, chatId: string | null): void {
    open.chatId = chatId;
    if (chatId !== null) this.#showed.emit(open, chatId);
  }

  showing(chatId: string): readonly OpenWindow[] {
    return this.all.filter((open) => open.chatId === chatId);
  }

  /** Where something of the chat is to be shown. */
  forChat(chatId: string): OpenWindow | undefined {
    return this.showing(chatId)[0] ?? this.all[0];
  }

  /** Whether the user has the chat in front of them. */
  isReadingChat(chatId: string): boolean {
    return this.showing(chatId).some(({ window }) => isActiveWindow(window));
  }

  broadcast<Channel extends EventChannel>(
    channel: Channel,
    ...payload: EventArguments<Channel>
  ): void {
    this.send(this.all, channel, ...payload);
  }

  /** Writes the event once for all who get it. */
  send<Channel extends EventChannel>(
    windows: readonly OpenWindow[],
    channel: Channel,
    ...payload: EventArguments<Channel>
  ): void {
    const event = new PageEvent(channel, payload);
    for (const { window } of windows) window.contents.sendEvent(event);
  }

  #makeMain(open: OpenWindow): void {
    if (open.account === undefined) this.#main = open;
  }

  #forget(open: OpenWindow): void {
    this.#windows.delete(open.id);
    if (this.#main === open) this.#main = this.workspaceWindows.at(-1);
    this.#closed.emit(open);
  }
}

export const isAssistantChat = (chatId: string | null | undefined): boolean =>
  chatId?.startsWith("botchat_") ?? false;

export function isActiveWindow(window: ShellWindow): boolean {
  return !window.isDestroyed() && window.isVisible() && !window.isMinimized() && window.isFocused();
}

export function bringForward({ window }: OpenWindow, toTop = true): void {
  if (window.isMinimized()) window.restore();
  window.show();
  if (toTop) window.moveTop();
  window.focus();
}

/** Tells one page something, once it is there to listen. */
export function sendToWindowWhenReady<Channel extends EventChannel>(
  open: OpenWindow | undefined,
  channel: Channel,
  ...payload: EventArguments<Channel>
): void {
  if (open && !open.window.isDestroyed()) open.inbox.send(channel, ...payload);
}

const untitledChats = ["", "New chat", "Untitled chat"];

/** What a window is called that shows the chat with this title. */
export function windowTitle(chatTitle = ""): string {
  const title = untitledChats.includes(chatTitle) ? t("chat.untitled") : chatTitle;
  return t("window.title", { title });
}

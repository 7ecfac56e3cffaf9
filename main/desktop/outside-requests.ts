import {
  bringForward,
  type OpenWindow,
  type OpenWindows,
  sendToWindowWhenReady,
} from "../open-windows.ts";
import type { ProgramLife } from "../program-life.ts";
import { type DeepLink, parseZundraDeepLink } from "./deep-links.ts";

const assistantChatId = /^bot(?:chat|run)_[a-f0-9]{32}$/;

export interface OutsideRequestsOptions {
  windows: OpenWindows;
  life: ProgramLife;
  createWindow: () => Promise<OpenWindow>;
}

/** Brings the program forward for what happens outside of its windows: a second start, an address, the dock. */
export class OutsideRequests {
  readonly #options: OutsideRequestsOptions;
  /** Came before the first window, which will get it. */
  #pendingLink: DeepLink | null = null;
  #opening: Promise<OpenWindow> | undefined;

  constructor(options: OutsideRequestsOptions) {
    this.#options = options;
  }

  /** Somebody started the program again, or opened an address of ours; one that leads nowhere does for both. */
  async open(address: string | undefined): Promise<void> {
    const link = parseZundraDeepLink(address);
    if (link) await this.dispatchDeepLink(link);
    else await this.showMainWindow(true);
  }

  /** Shows the workspace window that was used last, or a new one. Nothing before the first and after the last. */
  async showMainWindow(stealFocus = false): Promise<OpenWindow | undefined> {
    if (!this.#isOpen) return undefined;
    const { main } = this.#options.windows;
    if (!main) return this.openMainWindow(this.#options.createWindow);
    bringForward(main, stealFocus);
    return main;
  }

  /** Whoever wants a window while one is being made gets that one. A new window shows itself. */
  openMainWindow(create: () => Promise<OpenWindow>): Promise<OpenWindow> {
    this.#opening ??= create().finally(() => {
      this.#opening = undefined;
    });
    return this.#opening;
  }

  async dispatchDeepLink(link: DeepLink): Promise<void> {
    if (!this.#options.life.desktopReady) this.#pendingLink = link;
    if (!this.#isOpen) return;
    const open = this.#assistantWindow(link);
    if (open) bringForward(open, true);
    const window = open ?? (await this.showMainWindow(true));
    sendToWindowWhenReady(window, "app:deep-link", link);
  }

  /** Gives the first window what came before it. */
  servePendingLink(window: OpenWindow): void {
    if (this.#pendingLink) sendToWindowWhenReady(window, "app:deep-link", this.#pendingLink);
    this.#pendingLink = null;
  }

  get #isOpen(): boolean {
    const { desktopReady, quitting } = this.#options.life;
    return desktopReady && !quitting;
  }

  #assistantWindow(link: DeepLink): OpenWindow | undefined {
    if (link.kind !== "chat" || !assistantChatId.test(link.chatId)) return undefined;
    return this.#options.windows.all.find(
      ({ chatId, assistantChat }) => chatId === link.chatId || assistantChat === link.chatId,
    );
  }
}

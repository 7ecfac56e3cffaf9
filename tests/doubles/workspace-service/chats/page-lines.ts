import type { ClientMessage, ServerMessage } from "@zundra/protocol/session";
import type { Line } from "../transport/line.ts";
import type { ServiceTime } from "../transport/service-time.ts";

type Presence = Extract<ClientMessage, { type: "device.presence" }>["presence"];

export interface PageLine {
  line: Line;
  /** The chats that it follows. */
  chats: Set<string>;
  presence?: Presence;
}

const noticePauseMs = 250;
const idleAfterMs = 10 * 60_000;

/** The sockets of an account's pages. */
export class PageLines {
  readonly #lines = new Set<PageLine>();
  readonly #time: ServiceTime;
  readonly #isAtWork: () => boolean;
  #isPausing = false;
  #hasNews = false;
  #stopWaiting: (() => void) | undefined;

  constructor(time: ServiceTime, isAtWork: () => boolean) {
    this.#time = time;
    this.#isAtWork = isAtWork;
  }

  add(page: PageLine): void {
    this.#lines.add(page);
    this.look();
  }

  remove(page: PageLine): void {
    this.#lines.delete(page);
    this.look();
  }

  get count(): number {
    return this.#lines.size;
  }

  get presences(): Presence[] {
    return [...this.#lines].flatMap(({ presence }) => presence ?? []);
  }

  /** Somebody has the chat before their eyes. */
  isSeen(chatId: string): boolean {
    return this.presences.some(
      ({ visible, focused, activeChatId }) => visible && focused && activeChatId === chatId,
    );
  }

  /** To all pages, or to those that follow a chat. */
  tell(message: ServerMessage, chatId?: string, except?: PageLine): void {
    for (const page of this.#lines) {
      if (page !== except && (!chatId || page.chats.has(chatId))) page.line.send(message);
    }
  }

  /** What the pages list is another one now. They hear of it at most four times a second. */
  changed(): void {
    this.#hasNews = true;
    if (this.#isPausing) return;
    this.#hasNews = false;
    this.#isPausing = true;
    this.tell({ type: "workspace.changed" });
    this.#time.after(noticePauseMs, () => {
      this.#isPausing = false;
      if (this.#hasNews) this.changed();
    });
  }

  /** Sends the pages away once nobody has looked and nothing has worked for a while. */
  look(): void {
    const isNeeded = this.#isAtWork() || this.presences.some(({ visible }) => visible);
    if (isNeeded || this.#lines.size === 0) {
      this.#stopWaiting?.();
      this.#stopWaiting = undefined;
      return;
    }
    this.#stopWaiting ??= this.#time.after(idleAfterMs, () => {
      this.#stopWaiting = undefined;
      for (const { line } of this.#lines) line.close(4001, "idle");
    });
  }
}

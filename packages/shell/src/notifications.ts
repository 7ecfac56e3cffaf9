import type { Companion } from "./browser/companion.ts";
import type { Notifications, ShellNotification } from "./desktop-shell.ts";
import type { CompanionEvent } from "./in-page/companion/messages.ts";
import { Listeners } from "./listeners.ts";

interface Shown {
  clicked: Listeners;
  closed: Listeners;
}

/** Notifications of the desktop, which the browser brings there. */
export class ShellNotifications implements Notifications {
  readonly #companion: () => Promise<Companion>;
  readonly #shown = new Map<string, Shown>();
  #lastId = 0;

  constructor(companion: () => Promise<Companion>) {
    this.#companion = companion;
  }

  isSupported(): boolean {
    return true;
  }

  create({ title, subtitle, body, silent }: Parameters<Notifications["create"]>[0]) {
    // The program may use an id again while the notification that had it before is still there.
    const id = String(++this.#lastId);
    const events = {
      show: new Listeners(),
      click: new Listeners(),
      close: new Listeners(),
      failed: new Listeners<[string]>(),
    };
    const options = {
      title,
      message: body ?? "",
      ...(subtitle && { contextMessage: subtitle }),
      ...(silent && { silent }),
    };
    const show = async () => {
      this.#shown.set(id, { clicked: events.click, closed: events.close });
      try {
        await (await this.#companion()).worker("notify", id, options);
        events.show.emit();
      } catch (error) {
        this.#shown.delete(id);
        events.failed.emit(error instanceof Error ? error.message : String(error));
      }
    };
    const close = async () => (await this.#companion()).worker("clearNotification", id);
    const notification: ShellNotification = {
      show: () => void show(),
      close: () => void close().catch(() => {}),
      on: (event: keyof typeof events, listener: (reason: string) => void) =>
        events[event].add(listener as () => void),
    };
    return notification;
  }

  hear(event: CompanionEvent): void {
    if (event.type === "notification-clicked") this.#shown.get(event.id)?.clicked.emit();
    if (event.type !== "notification-closed") return;
    const shown = this.#shown.get(event.id);
    this.#shown.delete(event.id);
    shown?.closed.emit();
  }
}

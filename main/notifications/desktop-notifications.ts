import type { Translate } from "@zundra/localization/strings";
import type {
  NotificationStatus,
  NotificationTarget,
} from "@zundra/protocol/records/notifications";
import type { AttentionNotice } from "@zundra/protocol/session";
import type { Notifications, ShellNotification } from "@zundra/shell/desktop-shell";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { noticeTexts } from "./notice-texts.ts";

const testPatienceMs = 5000;

/** "unconfirmed": the system said nothing, or there was nobody to tell. */
export type DeliveryResult = "accepted" | "failed" | "unconfirmed";

export interface DesktopNotificationsOptions {
  native: Notifications;
  /** The system shows no notifications of a program that isn't installed. */
  preview: boolean;
  /** The user id of the account that may be told something now. */
  account: () => string | undefined;
  /** Whether notices can be heard. */
  sound: () => boolean;
  /** Shows what a clicked notice is about. */
  open: (target: NotificationTarget, owner: string) => void;
  translate: Translate;
  changed: (status: NotificationStatus) => void;
  clock?: Clock;
}

/** A notice; only the test has no target. */
type Notice = Omit<AttentionNotice, "target"> & Partial<Pick<AttentionNotice, "target">>;

interface ShownNotice {
  notification: ShellNotification;
  owner: string;
  chatId: string | undefined;
  kind: string;
  finish: (result: DeliveryResult) => void;
}

/** Brings notices to the user's desktop, and takes them away when they are no longer true. */
export class DesktopNotifications {
  readonly #options: DesktopNotificationsOptions;
  /** What is on screen, by notice ids. */
  readonly #active = new Map<string, ShownNotice>();
  #failed = false;

  constructor(options: DesktopNotificationsOptions) {
    this.#options = options;
  }

  get status(): NotificationStatus {
    if (this.#options.preview) return "preview";
    if (!this.#options.native.isSupported()) return "unsupported";
    return this.#failed ? "failed" : "ready";
  }

  /** Takes the place of a notice with the same id. */
  show(notice: AttentionNotice): void {
    this.#deliver(notice, () => {});
  }

  /** Shows a notice that says nothing, so that the user sees whether notices arrive. */
  test(): Promise<DeliveryResult> {
    const { clock = steadyClock } = this.#options;
    return new Promise((resolve) => {
      const stopWaiting = clock.after(testPatienceMs, () => resolve("unconfirmed"));
      this.#deliver({ id: "test" }, (result) => {
        stopWaiting();
        resolve(result);
      });
    });
  }

  dismiss(id: string): void {
    const shown = this.#active.get(id);
    if (!shown) return;
    this.#active.delete(id);
    shown.finish("unconfirmed");
    shown.notification.close();
  }

  dismissChat(chatId: string): void {
    this.#dismissWhere((shown) => shown.chatId === chatId);
  }

  dismissKinds(kinds: readonly string[]): void {
    this.#dismissWhere(({ kind }) => kind !== "test" && kinds.includes(kind));
  }

  clear(): void {
    this.#dismissWhere(() => true);
  }

  #dismissWhere(matches: (shown: ShownNotice) => boolean): void {
    for (const [id, shown] of this.#active) if (matches(shown)) this.dismiss(id);
  }

  #deliver(notice: Notice, finish: ShownNotice["finish"]): void {
    const owner = this.#options.account();
    const isPossible = this.status === "ready" || this.status === "failed";
    if (owner === undefined || !isPossible) {
      finish("unconfirmed");
      return;
    }
    // Nobody may read what was meant for somebody else.
    this.#dismissWhere((shown) => shown.owner !== owner);
    this.dismiss(notice.id);
    try {
      const shown = this.#create(notice, owner, finish);
      this.#active.set(notice.id, shown);
      this.#listen(notice, shown);
      shown.notification.show();
    } catch {
      this.#active.delete(notice.id);
      this.#report(finish, "failed");
    }
  }

  #create(notice: Notice, owner: string, finish: ShownNotice["finish"]): ShownNotice {
    const { native, translate, sound } = this.#options;
    const { chatId, kind = "test" } = notice.target ?? {};
    const notification = native.create({
      ...noticeTexts(kind, notice, translate),
      id: notice.id,
      groupId: chatId,
      silent: !sound(),
    });
    return { notification, owner, chatId, kind, finish };
  }

  /** What the system tells late, of a notice that has left the screen, changes nothing. */
  #listen({ id, target }: Notice, shown: ShownNotice): void {
    const { notification, owner, finish } = shown;
    const isActive = () => this.#active.get(id) === shown;
    notification.on("show", () => {
      if (isActive()) this.#report(finish, "accepted");
    });
    notification.on("failed", () => {
      if (isActive() && this.#active.delete(id)) this.#report(finish, "failed");
    });
    notification.on("close", () => {
      if (isActive() && this.#active.delete(id)) finish("unconfirmed");
    });
    notification.on("click", () => {
      if (!isActive()) return;
      this.dismiss(id);
      const { account, open } = this.#options;
      if (target && account() === owner) open(target, owner);
    });
  }

  #report(finish: ShownNotice["finish"], result: "accepted" | "failed"): void {
    const hasFailed = result === "failed";
    if (this.#failed !== hasFailed) {
      this.#failed = hasFailed;
      this.#options.changed(this.status);
    }
    finish(result);
  }
}

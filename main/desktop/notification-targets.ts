import type { NotificationTarget } from "@zundra/protocol/records/notifications";
import { type AttentionNotice, serverMessage } from "@zundra/protocol/session";
import {
  bringForward,
  type OpenWindow,
  type OpenWindows,
  sendToWindowWhenReady,
} from "../open-windows.ts";

const maximumCloudNotices = 4000;

export interface NotificationTargetsOptions {
  windows: OpenWindows;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  createWindow: (window: { chatId: string; account?: string | undefined }) => Promise<OpenWindow>;
  /** Whether the turn or request still exists in a chat of this computer. */
  isInLocalChat: (target: NotificationTarget) => boolean;
  notices: { show(notice: AttentionNotice): void; dismissChat(chatId: string): void };
}

/** Leads from a notice to what it is about, and takes in the notices of the cloud workspace. */
export class NotificationTargets {
  readonly #options: NotificationTargetsOptions;
  /** By their ids, the oldest first. */
  readonly #cloudNotices = new Map<string, { uid: string; chatId: string }>();
  /** What each window's page will ask for. */
  #waiting = new WeakMap<OpenWindow, { target: NotificationTarget; owner: string }>();

  constructor(options: NotificationTargetsOptions) {
    this.#options = options;
  }

  isNotificationTargetAvailable(target: NotificationTarget): boolean {
    const cloudNotice = this.#cloudNotices.get(cloudNoticeKey(target));
    const isCloudChat = cloudNotice?.chatId === target.chatId;
    if (isCloudChat && cloudNotice.uid === this.#options.account()) return true;
    return this.#options.isInLocalChat(target);
  }

  /** Shows what a notice of the account `owner` is about; the page then takes it with `take`. */
  async openNotificationTarget(target: NotificationTarget, owner: string): Promise<void> {
    if (!this.isNotificationTargetAvailable(target)) return;
    const { windows, createWindow } = this.#options;
    const { chatId } = target;
    const [open] = windows.showing(chatId);
    if (open) {
      this.#waiting.set(open, { target, owner });
      sendToWindowWhenReady(open, "notifications:target");
      bringForward(open);
    } else {
      const account = this.#cloudNotices.get(cloudNoticeKey(target))?.uid;
      this.#waiting.set(await createWindow({ chatId, account }), { target, owner });
    }
  }

  /** What brought the window forward, once. */
  take(window: OpenWindow): NotificationTarget | null {
    const waiting = this.#waiting.get(window);
    this.#waiting.delete(window);
    const isOwn = waiting !== undefined && waiting.owner === this.#options.account();
    return isOwn && this.isNotificationTargetAvailable(waiting.target) ? waiting.target : null;
  }

  /** Forgets what pages have not taken yet. */
  clear(): void {
    this.#waiting = new WeakMap();
  }

  /** Takes in what the cloud session told the page of the account `uid`. */
  receiveCloud(uid: string, value: unknown): void {
    if (uid !== this.#options.account()) throw new Error("Workspace identity changed.");
    const message = serverMessage.parse(value);
    if (message.type === "attention.dismiss") this.#dismiss(uid, message.chatId);
    else if (message.type === "attention.notice") this.#show(uid, message.notice);
    else throw new Error("Invalid notification.");
  }

  #dismiss(uid: string, chatId: string): void {
    this.#options.notices.dismissChat(chatId);
    for (const [id, notice] of this.#cloudNotices) {
      if (notice.uid === uid && notice.chatId === chatId) this.#cloudNotices.delete(id);
    }
  }

  #show(uid: string, notice: AttentionNotice): void {
    if (this.#cloudNotices.get(notice.id)?.uid === uid) return;
    this.#cloudNotices.set(notice.id, { uid, chatId: notice.target.chatId });
    const [oldest] = this.#cloudNotices.keys();
    if (this.#cloudNotices.size > maximumCloudNotices) this.#cloudNotices.delete(oldest as string);
    this.#options.notices.show(notice);
  }
}

export function cloudNoticeKey({ chatId, kind, turnId, requestId }: NotificationTarget): string {
  return requestId === undefined ? `turn:${chatId}:${turnId}:${kind}` : `request:${requestId}`;
}

import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import type { AttentionNotice } from "@zundra/protocol/session";
import { approvalTexts, completedTexts, failedTexts, questionTexts } from "./event-texts.ts";

/** The preference that lets notices of each kind through. */
export const NOTIFICATION_EVENT_PREFERENCES = {
  completed: "desktopNotificationCompleted",
  failed: "desktopNotificationFailed",
  approval: "desktopNotificationApproval",
  question: "desktopNotificationQuestion",
} as const;

export type AttentionKind = keyof typeof NOTIFICATION_EVENT_PREFERENCES;

export interface AttentionOptions {
  /** Whether the user has the chat in front of them. */
  isReading: (chatId: string) => boolean;
  /** Whether the user wants notices of the kind. */
  enabled: (kind: AttentionKind) => boolean;
  /** Whether the user wants them also for the chat that is being read. */
  whileReading: () => boolean;
  /** Whether notices may tell what a chat is about. */
  previews: () => boolean;
  chatTitle: (chatId: string) => string | undefined;
  /** False when the chat is archived: nobody waits for it. */
  markUnread: (chatId: string) => boolean;
  show: (notice: AttentionNotice) => void;
}

/** Hears what happens in the chats, and calls the user to those that need attention. */
export class ZundraAttention {
  readonly #options: AttentionOptions;
  /** Turns that were seen at work. A turn gets its id late, but keeps its start. */
  readonly #running = new Set<string>();

  constructor(options: AttentionOptions) {
    this.#options = options;
  }

  handle(event: WorkbenchEvent): void {
    if (event.type === "request") this.#requested(event.request);
    if (event.type === "chat-updated" && event.turn) this.#followTurn(event.chat, event.turn);
  }

  clear(): void {
    this.#running.clear();
  }

  /** Only the end of a turn calls the user, not a later change of it. */
  #followTurn({ id: chatId, agent }: ChatSummary, turn: TurnRecord): void {
    const { id: turnId, status: kind, startedAt } = turn;
    const key = `${chatId} ${startedAt}`;
    if (kind !== "completed" && kind !== "failed" && kind !== "interrupted") {
      this.#running.add(key);
      return;
    }
    if (!this.#running.delete(key) || kind === "interrupted") return;
    const id = `turn:${chatId}:${turnId}:${kind}`;
    const texts = kind === "completed" ? completedTexts : failedTexts;
    this.#call({ id, target: { chatId, kind, turnId }, agent }, (previews) =>
      texts(turn, previews),
    );
  }

  #requested(request: PendingRequest): void {
    const { id: requestId, chatId, method, agent } = request;
    const asks =
      method === "item/tool/requestUserInput" || method === "mcpServer/elicitation/request";
    const kind = asks ? "question" : "approval";
    const texts = asks ? questionTexts : approvalTexts;
    this.#call(
      { id: `request:${requestId}`, target: { chatId, kind, requestId }, agent },
      (previews) => texts(request, previews),
    );
  }

  #call(
    notice: AttentionNotice & { target: { kind: AttentionKind } },
    texts: (previews: boolean) => Pick<AttentionNotice, "subtitle" | "body">,
  ): void {
    const { isReading, whileReading, enabled, previews, chatTitle, show } = this.#options;
    const { chatId, kind } = notice.target;
    const isRead = isReading(chatId);
    if (isRead ? !whileReading() : !this.#markUnread(chatId)) return;
    if (!enabled(kind)) return;
    const title = previews() ? chatTitle(chatId) : undefined;
    show({ ...notice, ...texts(previews()), ...(title && { chatTitle: title }) });
  }

  #markUnread(chatId: string): boolean {
    try {
      return this.#options.markUnread(chatId);
    } catch {
      // A mark that can't be saved is no reason to keep silent.
      return true;
    }
  }
}

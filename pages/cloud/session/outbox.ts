import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type {
  SessionConfig,
  SessionDocument,
  SessionPatch,
  TurnSubmission,
} from "@zundra/protocol/session";
import type { OutboxEntry, WaitingMessage } from "../cache/outbox-entry.ts";

/** Changes chats: at once, or as soon as the service can be reached. */
export interface Outbox {
  /** `deferred` keeps the chat on this computer until its first message. */
  create(config: SessionConfig, deferred?: boolean): Promise<SessionDocument>;
  /** Makes sure that the service knows a chat that was deferred. */
  ensureCreated(chatId: string): Promise<void>;
  /** `attachments` are what `withdraw` gives back. */
  send(
    chatId: string,
    submission: TurnSubmission,
    attachments?: readonly ChatAttachment[],
  ): Promise<void>;
  patchOfflineAware(chatId: string, patch: SessionPatch): Promise<SessionDocument>;
  /** Asks `/v1/sessions/<id><suffix>` for a change whose answer is the chat. Never waits. */
  change(chatId: string, suffix: string, method: string, body?: unknown): Promise<SessionDocument>;
  flush(): void;
  pending(chatId?: string): Promise<OutboxEntry[]>;
  submissionStatus(
    chatId: string,
    clientMessageId: string,
  ): Promise<"queued" | "accepted" | "absent">;
  /** The messages that will not go out. They stay, also over a restart, until they are withdrawn. */
  refused(): Promise<WaitingMessage[]>;
  /** Takes a refused message out. Only one of several windows gets it. */
  withdraw(
    chatId: string,
    clientMessageId: string,
  ): Promise<{ text: string; attachments: readonly ChatAttachment[] } | undefined>;
}

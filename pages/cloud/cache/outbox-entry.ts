import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { SessionPatch, SessionSummary, TurnSubmission } from "@zundra/protocol/session";

interface Waiting {
  chatId: string;
  /** Goes with the request, so that what is sent twice is done once. */
  key: string;
  /** When it was written, by this computer's clock. */
  at: string;
  /** The status with which the service refused it; 410 when its chat is gone. */
  failure?: number;
}

export interface WaitingChat extends Waiting {
  kind: "create";
  session: SessionSummary;
}

export interface WaitingMessage extends Waiting {
  kind: "send";
  /** Its `clientMessageId` is the key. */
  submission: TurnSubmission;
  /** As the composer had them, to give them back if the message is refused. */
  attachments: readonly ChatAttachment[];
}

export interface WaitingPatch extends Waiting {
  kind: "patch";
  patch: SessionPatch;
}

export type NewOutboxEntry = WaitingChat | WaitingMessage | WaitingPatch;

/** A change that the service doesn't know of yet; `order` rises. */
export type OutboxEntry = NewOutboxEntry & { order: number };

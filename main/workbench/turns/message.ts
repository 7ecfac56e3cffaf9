import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import { longestMessage, type SendOptions } from "@zundra/protocol/records/chat-input";
import type { ChatSelection } from "@zundra/protocol/records/chat";
import { UserError } from "@zundra/protocol/user-error";
import { sha256 } from "@zundra/system/sha256";

/** What is sent to a chat: by the user, the queue, a goal, a schedule or another chat. */
export interface TurnMessage extends SendOptions {
  text: string;
  attachments?: readonly ChatAttachment[] | undefined;
  /** What the agent must know first, and has from nowhere else. No part of the message. */
  context?: string | undefined;
  /** The queued message that this is. */
  queueId?: string | undefined;
  /** A model for this turn alone. */
  model?: string | undefined;
  /** The run of a schedule that this is. */
  schedule?: { taskId: string; runId: string } | undefined;
  /** Works on this turn in place of what the user has chosen, which then counts again. */
  selection?: ChatSelection | undefined;
}

/** Tells whether a message that comes again under the same id is the same. */
export function fingerprintOf(message: TurnMessage): string {
  const { text, attachments = [], queueId, model, displayText, workflowKind, schedule } = message;
  const parts = [
    text,
    attachments,
    queueId ?? null,
    model ?? null,
    displayText ?? null,
    workflowKind ?? null,
    message.readOnly ?? false,
    schedule?.taskId ?? null,
    schedule?.runId ?? null,
  ];
  return sha256(JSON.stringify(parts));
}

export function checkMessageId(id: unknown): void {
  const isId = typeof id === "string" && /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.test(id);
  if (!isId) throw new Error("Invalid submission ID.");
}

/** Refuses a message that no agent could take. */
export function checkContent({ text, attachments = [], workflowKind }: TurnMessage): void {
  const isEmpty = text.trim() === "" && attachments.length === 0;
  if (isEmpty && workflowKind !== "review") throw new UserError("error.emptyMessage");
  if (text.length > longestMessage) throw new UserError("error.messageTooLong");
}

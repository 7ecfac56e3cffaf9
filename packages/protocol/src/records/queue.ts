import * as z from "zod/mini";
import { type ChatAttachment, chatAttachmentSchema } from "./attachment.ts";
import { record, time } from "./record.ts";
import { type ReplyTarget, replyTargetSchema } from "./turn.ts";

/** A message that waits until its chat is free. */
export const queuedMessageSchema = record({
  id: z.string(),
  chatId: z.string(),
  text: z.string(),
  displayText: z.optional(z.string()),
  attachments: z.array(chatAttachmentSchema),
  /** The message that it answers. */
  replyTo: z.optional(replyTargetSchema),
  /** The schedule run that this message delivers. */
  schedule: z.optional(record({ taskId: z.string(), runId: z.string() })),
  status: z.enum(["queued", "paused", "sending"]),
  createdAt: time,
  updatedAt: time,
  /** The turn that delivers it, once that has started. */
  turnId: z.optional(z.string()),
  /** When it went out before, in a turn that did not end well and stands in the chat. */
  sentAt: z.optional(time),
});
export type QueuedMessage = z.infer<typeof queuedMessageSchema>;

const queuePauseReasonSchema = z.enum(["manual", "failed", "interrupted", "restarted"]);
export type QueuePauseReason = z.infer<typeof queuePauseReasonSchema>;

export const queueStateSchema = record({
  chatId: z.string(),
  /** Messages are delivered as soon as the chat is free. */
  armed: z.boolean(),
  paused: z.boolean(),
  pauseReason: z.nullable(queuePauseReasonSchema),
  items: z.array(queuedMessageSchema),
});
export type QueueState = z.infer<typeof queueStateSchema>;

/** A message for the queue. */
export interface QueueInput {
  chatId: string;
  /** Makes a message that is sent twice wait once. */
  clientMessageId?: string;
  text: string;
  displayText?: string;
  attachments?: ChatAttachment[];
  replyTo?: ReplyTarget;
}

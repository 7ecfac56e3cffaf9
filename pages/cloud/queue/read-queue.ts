import { chatAttachmentSchema } from "@zundra/protocol/records/attachment";
import type { QueuedMessage, QueuePauseReason, QueueState } from "@zundra/protocol/records/queue";
import { replyTargetSchema } from "@zundra/protocol/records/turn";
import * as z from "zod/mini";

const answerSchema = z.object({
  items: z
    .array(
      z.looseObject({
        id: z.string(),
        chatId: z.string(),
        text: z.string(),
        attachments: z.array(chatAttachmentSchema),
        replyTo: z.optional(replyTargetSchema),
        createdAt: z.string(),
        status: z.enum(["queued", "sending"]),
      }),
    )
    .check(z.maxLength(100)),
  paused: z.boolean(),
  pauseReason: z.optional(z.nullable(z.string())),
});

const reasons: Record<string, QueuePauseReason> = {
  manual: "manual",
  failed: "failed",
  interrupted: "interrupted",
  restored: "restarted",
};

/** A chat's queue as the service answers it. */
export function readQueue(chatId: string, answer: unknown): QueueState {
  const { success, data } = answerSchema.safeParse(answer);
  if (!success || data.items.some((item) => item.chatId !== chatId)) {
    throw new Error("Invalid queued-message response.");
  }
  const items = data.items.map((item): QueuedMessage => ({ ...item, updatedAt: item.createdAt }));
  const pauseReason = data.paused ? (reasons[data.pauseReason ?? ""] ?? "manual") : null;
  return { chatId, items, armed: !data.paused, paused: data.paused, pauseReason };
}

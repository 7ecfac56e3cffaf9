import * as z from "zod/mini";
import { record } from "./record.ts";

/** What a notice is about. */
export const notificationTargetSchema = record({
  chatId: z.string(),
  kind: z.enum(["completed", "failed", "approval", "question", "waiting"]),
  turnId: z.optional(z.string()),
  requestId: z.optional(z.string()),
});
export type NotificationTarget = z.infer<typeof notificationTargetSchema>;

export const notificationStatusSchema = z.enum(["preview", "unsupported", "failed", "ready"]);
export type NotificationStatus = z.infer<typeof notificationStatusSchema>;

import * as z from "zod/mini";
import { billingSourceSchema, effortSchema } from "../schemas.ts";
import { chatAgentSchema, permissionSchema } from "./choices.ts";
import { record, time } from "./record.ts";

/** Where the prompt of a schedule's runs came from. */
export const schedulePromptInfoSchema = record({
  source: z.enum(["model", "original", "reviewed", "agent"]),
  /** Of "model": which one wrote it, and who paid. */
  model: z.optional(z.string()),
  billing: z.optional(billingSourceSchema),
  /** Of "original": why the user's own words are the prompt. */
  reason: z.optional(
    z.enum(["verbatim", "no-source", "payment-required", "unavailable", "invalid-output"]),
  ),
});
export type SchedulePromptInfo = z.infer<typeof schedulePromptInfoSchema>;

export const scheduleRunSchema = record({
  id: z.string(),
  status: z.enum(["queued", "running", "completed", "failed", "interrupted", "missed"]),
  startedAt: time,
  /** The time for which it came: as the clock showed it for tasks at fixed hours. None when the user began it. */
  dueAt: z.optional(z.string()),
  finishedAt: z.optional(time),
  error: z.optional(z.string()),
  turnId: z.optional(z.string()),
  agent: z.optional(z.string()),
  model: z.optional(z.string()),
  effort: z.optional(z.string()),
});
export type ScheduleRun = z.infer<typeof scheduleRunSchema>;

/**
 * A prompt that is sent into a chat once, at an interval, or by a cron expression in local time.
 */
export const scheduledTaskSchema = record({
  id: z.string(),
  chatId: z.string(),
  title: z.string(),
  prompt: z.string(),
  /** The request in the user's own words. */
  userRequest: z.optional(z.string()),
  promptInfo: z.optional(schedulePromptInfoSchema),
  /** Present while a model writes the prompt; the task doesn't fire until then. */
  preparingPrompt: z.optional(z.boolean()),
  submissionKey: z.optional(z.string()),
  requestFingerprint: z.optional(z.string()),
  cwd: z.string(),
  agent: chatAgentSchema,
  model: z.string(),
  effort: effortSchema,
  permission: permissionSchema,
  kind: z.enum(["once", "interval", "cron"]),
  /** The trigger in words. */
  scheduleText: z.string(),
  cronExpression: z.optional(z.string()),
  intervalMs: z.optional(z.number()),
  runAt: z.optional(time),
  /** Null when paused or used up. */
  nextRunAt: z.nullable(time),
  enabled: z.boolean(),
  runCount: z.number(),
  lastRunAt: z.optional(time),
  lastStatus: z.optional(
    z.enum(["running", "queued", "dispatched", "completed", "failed", "interrupted", "missed"]),
  ),
  lastError: z.optional(z.string()),
  /** The last runs, oldest first. */
  runs: z.optional(z.array(scheduleRunSchema)),
  createdAt: time,
  /** Only on answers: the same request had already made this task. */
  alreadyScheduled: z.optional(z.boolean()),
});
export type ScheduledTask = z.infer<typeof scheduledTaskSchema>;

/** What the form for a schedule sends: to make one, or the part that changes. */
export interface StructuredScheduleInput {
  prompt?: string;
  title?: string;
  kind?: "once" | "interval" | "cron" | "daily" | "weekdays" | "weekly";
  delayMinutes?: number;
  intervalMinutes?: number;
  /** "HH:MM" in local time. */
  timeOfDay?: string;
  daysOfWeek?: ("mon" | "tue" | "wed" | "thu" | "fri" | "sat" | "sun")[];
  runAt?: string;
  cronExpression?: string;
  scheduleText?: string;
  userRequest?: string;
  /** A prompt that the user has reviewed, and the preview that it came from. */
  executionPrompt?: string;
  draftId?: string;
  /** Sent again with the same request, it gives the task made the first time. */
  submissionId?: string;
  enabled?: boolean;
}

/** An instruction for which a model is to write the prompt. */
export interface SchedulePromptRequest {
  instruction: string;
  recurring?: boolean;
  agent?: string;
  model?: string;
}

import * as z from "zod/mini";
import { record, time } from "./record.ts";

/** What a chat works towards, turn after turn, until it is reached or the budget is spent. */
export const goalStateSchema = record({
  /** A new goal of the same chat gets a new one. */
  id: z.string(),
  chatId: z.string(),
  objective: z.string(),
  criteria: z.optional(z.string()),
  maxIterations: z.number(),
  /** The number of the current turn, from 1. */
  iteration: z.number(),
  status: z.enum(["running", "paused", "completed", "failed", "stopped"]),
  lastSummary: z.optional(z.string()),
  lastError: z.optional(z.string()),
  startedAt: time,
  updatedAt: time,
  completedAt: z.optional(time),
});
export type GoalState = z.infer<typeof goalStateSchema>;

export interface GoalInput {
  objective: string;
  criteria?: string;
  /** 1 to 25. */
  maxIterations?: number;
}

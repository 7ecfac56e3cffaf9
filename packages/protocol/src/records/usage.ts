import * as z from "zod/mini";
import { record, time } from "./record.ts";

const sum = z.nullable(z.number());

/** Null sums: nobody reported the figure, or it grew too large. */
const aggregateFields = {
  sessions: z.number(),
  turns: z.number(),
  requests: z.number(),
  media: z.number(),
  completed: z.number(),
  failed: z.number(),
  cancelled: z.number(),
  activeDays: z.number(),
  tokenEvents: z.number(),
  unknownTokenEvents: z.number(),
  inputTokens: sum,
  outputTokens: sum,
  cachedInputTokens: sum,
  cacheCreationTokens: sum,
  reasoningTokens: sum,
  totalTokens: sum,
  tokensComplete: z.boolean(),
};
const usageAggregateSchema = record(aggregateFields);
export type UsageAggregate = z.infer<typeof usageAggregateSchema>;

const usageCalendarDaySchema = record({
  /** "YYYY-MM-DD" */
  date: z.string(),
  turns: z.number(),
  requests: z.number(),
  media: z.number(),
  sessions: z.number(),
  totalTokens: sum,
  tokenEvents: z.number(),
  unknownTokenEvents: z.number(),
  /** How busy the day was, from 0 to 4. */
  level: z.number(),
});
export type UsageCalendarDay = z.infer<typeof usageCalendarDaySchema>;

/** How far the usage that an outside agent tool keeps on this computer was read. */
export const usageCoverageSchema = record({
  source: z.string(),
  agent: z.string(),
  status: z.enum(["ready", "partial", "disabled", "not-found", "unsupported", "error"]),
  notes: z.array(z.string()),
  updatedAt: z.optional(time),
  records: z.optional(z.number()),
});
export type UsageCoverage = z.infer<typeof usageCoverageSchema>;

export const usageSummarySchema = record({
  range: record({ from: z.string(), to: z.string(), timeZone: z.string() }),
  totals: usageAggregateSchema,
  lifetime: usageAggregateSchema,
  currentStreak: z.number(),
  longestStreak: z.number(),
  peakDay: z.nullable(usageCalendarDaySchema),
  availableYears: z.array(z.number()),
  calendar: z.array(usageCalendarDaySchema),
  byAgent: z.array(record({ agent: z.string(), ...aggregateFields })),
  byProvider: z.array(record({ provider: z.string(), ...aggregateFields })),
  coverage: z.array(usageCoverageSchema),
  recordedAt: time,
});
export type UsageSummary = z.infer<typeof usageSummarySchema>;

export interface UsageSummaryOptions {
  timeZone?: string;
  year?: number;
  /** "YYYY-MM-DD" */
  from?: string;
  to?: string;
  origin?: "all" | "workspace" | "native";
  agent?: string;
}

import * as z from "zod/mini";
import { record, time } from "./record.ts";

const googleQuotaSchema = record({
  label: z.string(),
  /** From 0 to 1. */
  remainingFraction: z.optional(z.number()),
  remainingAmount: z.optional(z.number()),
  resetAt: z.optional(time),
  disabled: z.optional(z.boolean()),
});
export type GoogleQuota = z.infer<typeof googleQuotaSchema>;

/** What is left of the Google AI plan. */
export const googleUsageRecordSchema = record({
  checkedAt: time,
  tier: z.optional(z.string()),
  quotas: z.array(googleQuotaSchema),
});
export type GoogleUsageRecord = z.infer<typeof googleUsageRecordSchema>;

/** The Google account whose AI plan pays on this device. */
export const googleAccountStateSchema = record({
  connected: z.boolean(),
  email: z.optional(z.string()),
  /** Such as "Google AI Pro". */
  tier: z.optional(z.string()),
  usage: z.optional(googleUsageRecordSchema),
  /** Why the account is not connected, for the user. */
  detail: z.optional(z.string()),
  checking: z.optional(z.boolean()),
  signingIn: z.optional(z.boolean()),
});
export type GoogleAccountState = z.infer<typeof googleAccountStateSchema>;

/** How this device is paired with the account's Google subscription. */
export const deviceEnrollmentSchema = record({
  proof: z.string(),
  device: z.string(),
  email: z.string(),
});
export type DeviceEnrollment = z.infer<typeof deviceEnrollmentSchema>;

/** What the cloud wants answered with this device's subscription. */
export interface LinkedTextRequest {
  text: string;
  model: string;
  effort: "low" | "medium" | "high" | "xhigh";
  files?: unknown[];
}

import * as z from "zod/mini";
import { record } from "./records/record.ts";

const shortText = z.string().check(z.maxLength(200));

const creditBucket = record({
  balance: z.number(),
  totalGranted: z.number(),
  expiresAt: z.optional(shortText),
});

/** What an account's plan gives, and what of it is left. Services may say more, which is kept. */
export const EntitlementSummary = record({
  firebaseUid: shortText,
  internalUid: shortText,
  planId: shortText,
  planName: shortText,
  subscriptionStatus: shortText,
  status: shortText,
  updatedAt: shortText,
  credits: record({
    /** Below 0 when a turn cost more than was left. */
    balance: z.number(),
    buckets: record({
      welcome: z.optional(creditBucket),
      subscription: z.optional(creditBucket),
      addon: z.optional(creditBucket),
    }),
  }),
});
export type EntitlementSummary = z.infer<typeof EntitlementSummary>;

import * as z from "zod/mini";
import { safeIntegerSchema, timestampSchema } from "../schemas.ts";
import { record } from "./record.ts";

const billingOfferSchema = record({
  /** A plan, or something beside it. */
  kind: z.enum(["membership", "credits", "storage"]),
  sku: z.string(),
  name: z.string(),
  /** It is paid again and again. */
  interval: z.optional(z.enum(["month", "year"])),
  /** In the smallest unit of the currency. */
  amount: safeIntegerSchema,
  currency: z.string().check(z.regex(/^[A-Za-z]{3}$/)),
  credits: z.optional(z.number().check(z.gte(0))),
  storageBytes: z.optional(safeIntegerSchema),
});
export type BillingOffer = z.infer<typeof billingOfferSchema>;

/** What an account can buy. */
export const billingCatalogSchema = record({
  available: z.boolean(),
  /** There is a page on which to change what was bought. */
  canManage: z.boolean(),
  free: z.optional(record({ storageBytes: z.optional(safeIntegerSchema) })),
  offers: z.array(billingOfferSchema),
});
export type BillingCatalog = z.infer<typeof billingCatalogSchema>;

const bytes = z.number().check(z.gte(0));

/** How much room the account's files have. */
export const cloudStorageSchema = record({
  quotaBytes: bytes,
  usedBytes: bytes,
  /** There is none left: files can only be read. */
  readOnly: z.boolean(),
  owners: z.array(record({ id: z.string(), bytes })),
  reclaimedBytes: z.optional(bytes),
  /** Until when they can. */
  graceEndsAt: z.nullish(timestampSchema),
});
export type CloudStorageStatus = z.infer<typeof cloudStorageSchema>;

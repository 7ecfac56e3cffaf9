import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import type { BillingCatalog, BillingOffer } from "@zundra/protocol/records/billing";

const units = ["B", "KiB", "MiB", "GiB", "TiB"];

export function formatStorage(bytes: number, locale: string): string {
  let size = bytes;
  let unit = 0;
  while (size >= 1024 && unit < units.length - 1) {
    size /= 1024;
    unit += 1;
  }
  return `${size.toLocaleString(locale, { maximumFractionDigits: 1 })} ${units[unit]}`;
}

/** Who has a little left has not nothing. */
export const formatCredits = (credits: number, locale: string): string =>
  (credits > 0 ? Math.max(1, Math.floor(credits)) : 0).toLocaleString(locale);

export function formatPrice({ amount, currency }: BillingOffer, locale: string): string {
  const format = new Intl.NumberFormat(locale, {
    style: "currency",
    currency,
    trailingZeroDisplay: "stripIfInteger",
  });
  // Not every currency has a hundredth.
  const digits = new Intl.NumberFormat(locale, { style: "currency", currency }).resolvedOptions()
    .maximumFractionDigits;
  const price = format.format(amount / 10 ** (digits ?? 2));
  // Among words that are written from right to left the sign would change its side: "$US".
  return price.replace(/[A-Z]\p{Sc}/u, "$&\u200e");
}

/** From 0 to 100; nothing where it can't be told. */
export function percentOf(value: number, total: number): number | undefined {
  const isUsable = Number.isFinite(value) && Number.isFinite(total) && value >= 0 && total >= 0;
  if (!isUsable || (total === 0 && value > 0)) return undefined;
  return total === 0 ? 0 : Math.min(100, (value / total) * 100);
}

export interface StorageParts {
  /** Whose plan brings the first part. */
  isFree: boolean;
  includedBytes: number;
  additionalBytes: number;
}

/** How much of the room comes with the plan; nothing where the numbers don't tell. */
export function storageParts(
  quotaBytes: number,
  catalog: BillingCatalog | undefined,
  entitlements: EntitlementSummary | undefined,
): StorageParts | undefined {
  if (!catalog || !entitlements || !Number.isSafeInteger(quotaBytes)) return undefined;
  const { planId, subscriptionStatus } = entitlements;
  const isFree = planId === "free" || !["active", "trialing"].includes(subscriptionStatus);
  const plan = catalog.offers.find(({ kind, sku }) => kind === "membership" && sku === planId);
  const includedBytes = isFree ? catalog.free?.storageBytes : plan?.storageBytes;
  if (includedBytes === undefined || includedBytes > quotaBytes) return undefined;
  return { isFree, includedBytes, additionalBytes: quotaBytes - includedBytes };
}

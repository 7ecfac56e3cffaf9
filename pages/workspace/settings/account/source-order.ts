import type { GoogleBilling } from "@zundra/protocol/records/choices";

/** The order after `source` was put in the place of `to`; what can pay now comes first. */
export function movedSource(
  order: readonly GoogleBilling[],
  ready: readonly GoogleBilling[],
  source: GoogleBilling,
  to: GoogleBilling,
): GoogleBilling[] {
  const rank = ready.indexOf(to);
  if (rank < 0 || !ready.includes(source)) return [...order];
  const first = ready.filter((other) => other !== source).toSpliced(rank, 0, source);
  return [...first, ...order.filter((other) => !ready.includes(other))];
}

/** What the functions here read of a turn's item; everything else of it passes through. */
export interface SettlingItem {
  type?: string | undefined;
  status?: string | undefined;
  items?: readonly SettlingItem[] | undefined;
}

const inFlight = new Set<unknown>(["starting", "pending", "running", "inProgress", "in_progress"]);
const terminal = new Set<unknown>([
  "completed",
  "failed",
  "declined",
  "interrupted",
  "cancelled",
  "canceled",
]);
const runningTurn = new Set<unknown>(["starting", "inProgress", "waiting"]);

export function isInFlightStatus(status: unknown): boolean {
  return inFlight.has(status);
}

/**
 * The newer version of an item over the older one; late progress doesn't reopen a finished item.
 */
export function mergeToolItem<Item extends { status?: string | undefined }>(
  previous: Item | undefined,
  next: Item,
): Item {
  if (!previous) return next;
  const reopens = terminal.has(previous.status) && inFlight.has(next.status);
  return { ...previous, ...next, ...(reopens && { status: previous.status }) };
}

/**
 * Ends what was still in flight in a turn that is over. What didn't change stays the same record.
 */
export function settleItemStatuses<Item extends SettlingItem>(
  item: Item,
  turnStatus: string,
): Item {
  const endsByItself = item.type === "userMessage" || item.type === "backgroundTask";
  if (runningTurn.has(turnStatus) || endsByItself) return item;

  const items = item.items?.map((child) => settleItemStatuses(child, turnStatus));
  const childChanged = items?.some((child, index) => child !== item.items?.[index]);
  const isOpen = inFlight.has(item.status);
  if (!isOpen && !childChanged) return item;
  return {
    ...item,
    ...(isOpen && { status: turnStatus === "failed" ? "failed" : "interrupted" }),
    ...(childChanged && { items }),
  };
}

/**
 * The status of a part whose whole has ended: a part left open by a completed call was never done.
 */
export function settleStatus<Status extends string | undefined>(
  status: Status,
  whole: Status,
): Status | "interrupted" {
  if (!inFlight.has(status) || !terminal.has(whole)) return status;
  return whole === "completed" ? "interrupted" : whole;
}

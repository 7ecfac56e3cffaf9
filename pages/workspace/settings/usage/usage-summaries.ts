import type { UsageSummary, UsageSummaryOptions } from "@zundra/protocol/records/usage";
import type { WorkspaceController } from "../../store/workspace-controller.ts";

export interface UsageRequest {
  /** The signed-in user's id, or "local". */
  account: string;
  year: number;
  /** "all" counts in what agents did outside of the program. */
  origin: NonNullable<UsageSummaryOptions["origin"]>;
}

const pageTimeZone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** What each store last heard, so that the page opens with figures in it. */
const usageSummaryCache = new WeakMap<WorkspaceController, Map<string, UsageSummary>>();

const keyOf = ({ account, year, origin }: UsageRequest) =>
  [account, year, pageTimeZone(), origin].join(":");

export function knownUsage(
  store: WorkspaceController,
  request: UsageRequest,
): UsageSummary | undefined {
  const known = usageSummaryCache.get(store)?.get(keyOf(request));
  return known ?? store.api?.usage?.peek?.(questionOf(request));
}

const questionOf = ({ year, origin }: UsageRequest) =>
  ({ year, origin, agent: "all", timeZone: pageTimeZone() }) as const;

export async function loadUsage(
  store: WorkspaceController,
  request: UsageRequest,
): Promise<UsageSummary> {
  const ask = store.api?.usage?.summary;
  if (!ask) throw new Error("Nobody counts what is used.");
  const summary = await ask(questionOf(request));
  const known = usageSummaryCache.get(store) ?? new Map<string, UsageSummary>();
  usageSummaryCache.set(store, known.set(keyOf(request), summary));
  return summary;
}

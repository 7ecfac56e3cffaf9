import {
  type UsageSummary,
  type UsageSummaryOptions,
  usageSummarySchema,
} from "@zundra/protocol/records/usage";
import { isRecord } from "@zundra/protocol/values";
import type { WorkspaceApi } from "../../workspace/store/workspace-api.ts";
import type { CloudAccount, FacadeContext } from "../facade-context.ts";
import { readAnswer } from "../read-answer.ts";

/** How long figures count as new, in milliseconds. */
const freshness = 20_000;
const cacheName = "usageSummaries";
/** So many are kept for the next start. */
const keptSummaries = 6;
/** What is shown at once comes first. In milliseconds. */
const firstPause = 500;

/** What the account has used on all devices. */
export function usageGroup(context: FacadeContext): Pick<WorkspaceApi, "usage"> {
  const { host, account, configuration, onAccount, onChatAtRest } = context;
  const known = new Map<string, UsageSummary>();
  const readAt = new Map<string, number>();
  const asking = new Map<string, Promise<UsageSummary>>();
  let endedTurns = 0;

  const ask = async (
    key: string,
    options: UsageSummaryOptions,
    from: CloudAccount,
  ): Promise<UsageSummary> => {
    const before = endedTurns;
    const answer = await from.client.request("/v1/workspace/usage", "POST", options);
    from.ensureCurrent();
    const summary = readAnswer(usageSummarySchema, answer);
    // It doesn't know of a turn that has ended meanwhile.
    if (before !== endedTurns) return summary;
    known.set(key, summary);
    readAt.set(key, Date.now());
    const kept = Object.fromEntries([...known].slice(-keptSummaries));
    from.client.cache.then((cache) => cache.putMetadata(cacheName, kept)).catch(() => undefined);
    return summary;
  };
  const summary = async (options: UsageSummaryOptions = {}): Promise<UsageSummary> => {
    const from = account();
    const key = keyOf(options);
    const recent = known.get(key);
    if (recent && Date.now() - (readAt.get(key) ?? 0) < freshness) return recent;
    const asked = asking.get(key) ?? ask(key, options, from);
    asking.set(key, asked);
    const forget = () => {
      if (asking.get(key) === asked) asking.delete(key);
    };
    asked.then(forget, forget);
    return asked;
  };

  onAccount((from) => {
    const restore = async () => {
      const kept = await (await from.client.cache).metadata(cacheName);
      if (!from.isCurrent() || !isRecord(kept)) return;
      for (const [key, value] of Object.entries(kept)) {
        const { data } = usageSummarySchema.safeParse(value);
        if (data && !known.has(key)) known.set(key, data);
      }
    };
    let timer: ReturnType<typeof setTimeout> | undefined;
    const begin = async () => {
      await restore();
      await configuration.read();
      if (known.size > 0 || !from.isCurrent()) return;
      // Whoever opens the page for the first time finds figures, too.
      timer = setTimeout(() => void summary().catch(() => undefined), firstPause);
    };
    begin().catch(() => undefined);
    from.onEnd(() => {
      clearTimeout(timer);
      for (const map of [known, readAt, asking]) map.clear();
    });
  });
  onChatAtRest(() => {
    endedTurns += 1;
    readAt.clear();
    asking.clear();
  });

  return { usage: { ...host.usage, summary, peek: (options) => known.get(keyOf(options)) } };
}

const localZone = () => new Intl.DateTimeFormat().resolvedOptions().timeZone;

function keyOf(options: UsageSummaryOptions = {}): string {
  const {
    year = new Date().getFullYear(),
    timeZone,
    origin = "workspace",
    agent = "all",
  } = options;
  return [year, timeZone || localZone(), origin, agent].join("|");
}

import { legacyZundra } from "@zundra/protocol/engine-identity";
import type { UsageSummary } from "@zundra/protocol/records/usage";

type Row = Pick<
  UsageSummary["byAgent"][number],
  "agent" | "sessions" | "turns" | "totalTokens" | "unknownTokenEvents"
>;

/**
 * One row for each agent that there is. What our engine did under its former name counts as its own, unless the
 * tool of that name is counted, too.
 */
export function usageByAgent(
  { byAgent }: Pick<UsageSummary, "byAgent">,
  isOutsideCounted: boolean,
): Row[] {
  const rowOf = (agent: string): Row =>
    byAgent.find((row) => row.agent === agent) ?? {
      agent,
      sessions: 0,
      turns: 0,
      totalTokens: null,
      unknownTokenEvents: 0,
    };
  const former = rowOf(legacyZundra.agent);
  const hasFormer = former.sessions > 0 || former.turns > 0 || former.totalTokens !== null;
  const zundra = rowOf("zundra");
  const others = [rowOf("codex"), rowOf("claude")];
  if (!hasFormer) return [zundra, ...others];
  return isOutsideCounted ? [zundra, ...others, former] : [sumOf(zundra, former), ...others];
}

function sumOf(row: Row, other: Row): Row {
  const isUnknown = row.totalTokens === null && other.totalTokens === null;
  return {
    agent: row.agent,
    sessions: row.sessions + other.sessions,
    turns: row.turns + other.turns,
    totalTokens: isUnknown ? null : (row.totalTokens ?? 0) + (other.totalTokens ?? 0),
    unknownTokenEvents: row.unknownTokenEvents + other.unknownTokenEvents,
  };
}

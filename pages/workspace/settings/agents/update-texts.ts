import type { Translate } from "@zundra/localization/strings";
import type { AgentUpdateInfo, AgentUpdateOperation } from "@zundra/protocol/records/updates";

const sources = ["homebrew", "npm", "native", "desktop", "bundled"] as const;

/** Who has installed it. */
export function sourceText(source: AgentUpdateInfo["installSource"], t: Translate): string {
  const known = sources.find((name) => name === source) ?? "unknown";
  return t(`agentManagement.source.${known}`);
}

/** What the sentences of the main process are about; the first that fits counts. */
const problems = [
  [/permission|administrator|organization/i, "permission"],
  [/connection|download/i, "network"],
  [/changed/i, "changed"],
  [/active|running|finish or stop|close codex/i, "busy"],
] as const;

const hasSucceeded = ["updated", "up-to-date", "opened", "cancelled"];

/** How an update has ended, in the user's language. */
export function updateResult(
  { state, message }: AgentUpdateOperation,
  t: Translate,
): { text: string; isProblem: boolean } {
  const outcome = t(`agentManagement.status.${state}`);
  if (hasSucceeded.includes(state)) return { text: outcome, isProblem: false };
  const problem = problems.find(([signs]) => signs.test(message))?.[1] ?? "general";
  return { text: `${outcome} · ${t(`agentManagement.error.${problem}`)}`, isProblem: true };
}

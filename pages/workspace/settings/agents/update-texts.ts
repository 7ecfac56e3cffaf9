import type { Translate } from "@zundra/localization/strings";
import type {
  AgentUpdateInfo,
  AgentUpdateOperation,
  UpdateProblem,
} from "@zundra/protocol/records/updates";

const sources = ["homebrew", "npm", "native", "desktop", "bundled"] as const;

/** Who has installed it. */
export function sourceText(source: AgentUpdateInfo["installSource"], t: Translate): string {
  const known = sources.find((name) => name === source) ?? "unknown";
  return t(`agentManagement.source.${known}`);
}

const problems: Readonly<Record<UpdateProblem, string>> = {
  permission: "agentManagement.error.permission",
  managed: "integrations.managedByOrg",
  certificate: "local.updates.certificate",
  network: "agentManagement.error.network",
  disk: "local.feedback.diskFull",
  changed: "agentManagement.error.changed",
  busy: "agentManagement.error.busy",
  general: "agentManagement.error.general",
};

const hasSucceeded = ["updated", "up-to-date", "opened", "cancelled"];

/** How an update has ended, in the user's language. */
export function updateResult(
  { state, problem = "general" }: AgentUpdateOperation,
  t: Translate,
): { text: string; isProblem: boolean } {
  const outcome = t(`agentManagement.status.${state}`);
  if (hasSucceeded.includes(state)) return { text: outcome, isProblem: false };
  return { text: `${outcome} · ${t(problems[problem])}`, isProblem: true };
}

import type { ChatAgent } from "@zundra/protocol/records/choices";
import { isGeminiModelRef } from "@zundra/protocol/models";
import type { Effort } from "@zundra/protocol/schemas";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import { isRecord } from "@zundra/protocol/values";
import { preferredChatModel } from "../../chat-view/model-catalog.ts";
import { availableModels } from "../../chat-view/models.ts";
import { agentSignedIn, type AuthSource, enabledAuthSources } from "../../gemini-access.ts";
import { chatOrConfig } from "../../layout-rules.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { StoredSettings } from "../stored-settings.ts";
import type { SnapshotPatch } from "../workspace-state.ts";

const sources: readonly AuthSource[] = ["login", "apiKey"];

/** How agents are paid until the user says otherwise. */
const usualAuth: WorkspaceSnapshot["agentAuth"] = {
  zundra: "apiKey",
  codex: "login",
  claude: "login",
  [legacyZundra.agent]: "apiKey",
};

export const isOwnAccountAgent = (agent: ChatAgent): agent is "codex" | "claude" =>
  agent === "codex" || agent === "claude";

/** The agent works on an account of its own. */
export function worksOnOwnAccount(snapshot: WorkspaceSnapshot, agent: ChatAgent): boolean {
  const mayLogIn = enabledAuthSources(snapshot, agent).includes("login");
  return isOwnAccountAgent(agent) && mayLogIn && agentSignedIn(snapshot, agent);
}

/** Model and effort with which an agent begins: what was chosen before, as far as it has that. */
export function firstSelection(
  snapshot: WorkspaceSnapshot,
  agent: ChatAgent,
): { model: string; effort: Effort } | undefined {
  const offered = availableModels({ ...snapshot, agent });
  const { model, effort } = chatOrConfig(snapshot);
  const hasOwnModels = Boolean(snapshot.settings.agentModels?.[agent]?.length);
  const isOwn = worksOnOwnAccount(snapshot, agent) && hasOwnModels;
  const preferred = preferredChatModel(snapshot.settings.preferences);
  const fitting = isOwn ? offered.filter(({ id }) => !isGeminiModelRef(id)) : offered;
  const chosen =
    fitting.find(({ id }) => id === model) ??
    (isOwn ? undefined : offered.find(({ id }) => id === preferred)) ??
    fitting[0] ??
    offered[0];
  if (!chosen) return undefined;
  const keepsEffort = chosen.id === model && effort && chosen.efforts.includes(effort);
  return { model: chosen.id, effort: keepsEffort ? effort : chosen.defaultEffort };
}

/** Allows a way to pay for an agent, or no longer; the last one stays. */
export function toggledSources(
  snapshot: WorkspaceSnapshot,
  agent: ChatAgent,
  source: AuthSource,
): readonly AuthSource[] {
  const enabled = enabledAuthSources(snapshot, agent);
  const others = enabled.filter((other) => other !== source);
  if (enabled.includes(source)) return others.length > 0 ? others : enabled;
  return sources.filter((other) => other === source || enabled.includes(other));
}

export function withAuth(
  { agentAuth, agentAuthSources }: WorkspaceSnapshot,
  agent: ChatAgent,
  enabled: readonly AuthSource[],
  chosen: AuthSource,
): Pick<WorkspaceSnapshot, "agentAuth" | "agentAuthSources"> {
  return {
    agentAuth: { ...usualAuth, ...agentAuth, [agent]: chosen },
    agentAuthSources: { ...agentAuthSources, [agent]: enabled },
  };
}

const isSource = (value: unknown): value is AuthSource => sources.some((own) => own === value);
const isList = (value: unknown): value is AuthSource[] =>
  Array.isArray(value) && value.length > 0 && value.every(isSource);

/** What the account's pages were told last time. */
export function rememberedAuth(stored: StoredSettings, before: WorkspaceSnapshot): SnapshotPatch {
  const read = <Value>(name: string, isValue: (value: unknown) => value is Value) => {
    const record = stored.read(name);
    const entries = Object.entries(isRecord(record) ? record : {});
    return Object.fromEntries(entries.filter(([, value]) => isValue(value))) as Record<
      string,
      Value
    >;
  };
  return {
    agentAuth: { ...before.agentAuth, ...read("agentAuth", isSource) },
    agentAuthSources: { ...before.agentAuthSources, ...read("agentAuthSources", isList) },
  };
}

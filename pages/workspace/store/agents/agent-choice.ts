import type { ChatAgent } from "@zundra/protocol/records/choices";
import { isGeminiModelRef } from "@zundra/protocol/models";
import type { Effort } from "@zundra/protocol/schemas";
import { chatOrConfig } from "../../facts/open-chat.ts";
import { agentSignedIn } from "../../facts/models/gemini-access.ts";
import { preferredChatModel } from "../../facts/models/model-catalog.ts";
import { availableModels } from "../../facts/models/models.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

const isOwnAccountAgent = (agent: ChatAgent): agent is "codex" | "claude" =>
  agent === "codex" || agent === "claude";

/** The agent works on an account of its own. */
export function worksOnOwnAccount(snapshot: WorkspaceSnapshot, agent: ChatAgent): boolean {
  return isOwnAccountAgent(agent) && agentSignedIn(snapshot, agent);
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

import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { DraftConfig } from "@zundra/protocol/records/drafts";
import {
  defaultModelEffort,
  enabledModels,
  normalizePermission,
  preferredChatModel,
} from "../../facts/models/model-catalog.ts";
import { availableModels } from "../../facts/models/models.ts";
import { firstSelection, worksOnOwnAccount } from "../agents/agent-choice.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

/** A model that the agent has, where the one that comes along is another's or has been put away. */
function fittingModel(snapshot: WorkspaceSnapshot): Partial<DraftConfig> | undefined {
  const { agent, config, settings } = snapshot;
  const { preferences, agentModels } = settings;
  if (worksOnOwnAccount(snapshot, agent) && !agentModels?.[agent]?.length) return undefined;
  if (availableModels(snapshot).some(({ id }) => id === config.model)) return undefined;
  const selection = firstSelection(snapshot, agent);
  if (selection) return selection;
  const isOffered =
    !preferences.enabledModels?.length || enabledModels(preferences).includes(config.model);
  if (!isZundraAgent(agent) || isOffered) return undefined;
  const model = preferredChatModel(preferences);
  return { model, effort: defaultModelEffort(model, config.effort) };
}

/** With what a new chat begins, wherever one comes from: never with more rights than were last chosen. */
export function nextChatConfig(
  snapshot: WorkspaceSnapshot,
  stored: Pick<StoredSettings, "read">,
): DraftConfig {
  const { config } = snapshot;
  const permission = normalizePermission(stored.read("permission"), config.permission);
  const model = fittingModel({ ...snapshot, chat: null, selected: null });
  return { ...config, permission, ...model };
}

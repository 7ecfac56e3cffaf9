import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { DraftConfig } from "@zundra/protocol/records/drafts";
import {
  defaultModelEffort,
  enabledModels,
  preferredChatModel,
} from "../../facts/models/model-catalog.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

type Choice = Pick<WorkspaceSnapshot, "agent" | "config" | "settings">;

/** With what the next chat begins: no model that the user has put away. */
export function offeredConfig({ agent, config, settings: { preferences } }: Choice): DraftConfig {
  const isOffered =
    !preferences.enabledModels?.length || enabledModels(preferences).includes(config.model);
  if (!isZundraAgent(agent) || isOffered) return config;
  const model = preferredChatModel(preferences);
  return { ...config, model, effort: defaultModelEffort(model, config.effort) };
}

import type { Effort } from "@zundra/protocol/schemas";
import { chatOrConfig } from "../../facts/open-chat.ts";
import {
  defaultEffortFor,
  effortOptionsForModel,
  isAutomaticModel,
} from "../../facts/models/model-catalog.ts";
import { availableModels, modelDisplayName } from "../../facts/models/models.ts";
import { currentModel } from "../../menus/model-menus.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";

export interface ShownModel {
  name: string;
  /** Absent where there is none to choose. */
  effort?: Effort;
  /** The model is chosen anew for every step. */
  isAutomatic: boolean;
}

/** What the composer says of who answers next. */
export function shownModel(snapshot: WorkspaceSnapshot): ShownModel {
  const { agent } = snapshot;
  const { id, model, isStandIn } = currentModel(snapshot, availableModels(snapshot));
  const efforts = effortOptionsForModel(snapshot, id, model, agent);
  const { effort: chosen } = chatOrConfig(snapshot);
  const wanted = (isStandIn && model?.defaultEffort) || chosen;
  const usual = model?.defaultEffort ?? defaultEffortFor(efforts);
  const effort = wanted && efforts.includes(wanted) ? wanted : usual;
  return {
    name: modelDisplayName(snapshot, id, agent),
    ...(efforts.length > 1 && { effort }),
    isAutomatic: isAutomaticModel(id),
  };
}

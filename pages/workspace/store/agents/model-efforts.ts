import type { ChatAgent } from "@zundra/protocol/records/choices";
import { type Effort, effortSchema } from "@zundra/protocol/schemas";
import { isRecord } from "@zundra/protocol/values";
import { chatOrConfig } from "../../facts/open-chat.ts";
import {
  defaultEffortFor,
  defaultModelEffort,
  effortOptionsForModel,
} from "../../facts/models/model-catalog.ts";
import { availableModels } from "../../facts/models/models.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

interface Choice {
  model?: string | undefined;
  effort?: Effort | undefined;
}

/** With which effort the user last chose each model of each agent, so that going back restores it. */
export class ModelEfforts {
  readonly #stored: StoredSettings;

  constructor(stored: StoredSettings) {
    this.#stored = stored;
  }

  /** For a model that was chosen without one. */
  effortFor(snapshot: WorkspaceSnapshot, model: string, agent: ChatAgent): Effort {
    const remembered = currentEffort(snapshot, model, agent) ?? this.#remembered(agent, model);
    const offered = effortOptionsForModel(snapshot, model, undefined, agent);
    const isOffered = remembered !== undefined && offered.includes(remembered);
    return isOffered ? remembered : defaultModelEffort(model, "medium", { ...snapshot, agent });
  }

  /** The same, but never "auto". */
  manualEffortFor(snapshot: WorkspaceSnapshot, model: string, agent: ChatAgent): Effort {
    const entry = availableModels({ ...snapshot, agent }).find(({ id }) => id === model);
    const offered: Effort[] = (entry?.efforts ?? []).filter((effort) => effort !== "auto");
    const current = currentEffort(snapshot, model, agent);
    const isManual = current !== undefined && current !== "auto";
    const wanted = isManual ? current : this.#remembered(agent, `${model}:manual`);
    if (wanted && offered.includes(wanted)) return wanted;
    const { defaultEffort = "auto" } = entry ?? {};
    return defaultEffort === "auto" ? defaultEffortFor(offered) : defaultEffort;
  }

  remember(agent: ChatAgent, ...choices: readonly Choice[]): void {
    const efforts = { ...this.#all };
    for (const { model, effort } of choices) {
      if (!model || !effort) continue;
      efforts[`${agent}:${model}`] = effort;
      if (effort !== "auto") efforts[`${agent}:${model}:manual`] = effort;
    }
    this.#stored.save("modelEfforts", efforts);
  }

  get #all(): Record<string, unknown> {
    const stored = this.#stored.read("modelEfforts");
    return isRecord(stored) ? stored : {};
  }

  #remembered(agent: ChatAgent, name: string): Effort | undefined {
    return effortSchema.safeParse(this.#all[`${agent}:${name}`]).data;
  }
}

function currentEffort(
  snapshot: WorkspaceSnapshot,
  model: string,
  agent: ChatAgent,
): Effort | undefined {
  const selection = chatOrConfig(snapshot);
  return agent === snapshot.agent && model === selection.model ? selection.effort : undefined;
}

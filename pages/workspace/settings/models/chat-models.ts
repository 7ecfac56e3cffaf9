import { defaultModelId, modelCatalog, visibleChatModelIds } from "@zundra/protocol/models";
import type { Preferences } from "@zundra/protocol/records/preferences";
import { enabledModels } from "../../facts/models/model-catalog.ts";

export interface ListedModel {
  id: string;
  displayName: string;
  description: string;
}

/** The models that one can choose from; what is told of them now counts more than our own words. */
export function listedModels(told: readonly Partial<ListedModel>[] = []): ListedModel[] {
  return visibleChatModelIds.flatMap((id) => {
    const own = modelCatalog.find((model) => model.id === id);
    const live = told.find((model) => model.id === id);
    return own ? [{ ...own, ...live, id }] : [];
  });
}

type Choice = Partial<Pick<Preferences, "enabledModels" | "defaultModel">>;

/** Which of them are in use, and with which a chat begins. */
export function chosenModels(preferences: Choice): { enabled: string[]; standard: string } {
  const stored = enabledModels(preferences).filter((id) => visibleChatModelIds.includes(id));
  const enabled = stored.length > 0 ? stored : [defaultModelId];
  const { defaultModel = "" } = preferences;
  const candidates = [defaultModel, defaultModelId, ...enabled];
  return { enabled, standard: candidates.find((id) => enabled.includes(id)) ?? defaultModelId };
}

/** What changes when a model is put to use or away; nothing for the last one. */
export function withModel(preferences: Choice, id: string, isOn: boolean): Choice | undefined {
  const { enabled, standard } = chosenModels(preferences);
  const next = isOn ? [...new Set([...enabled, id])] : enabled.filter((other) => other !== id);
  const [first] = next;
  if (first === undefined) return undefined;
  return { enabledModels: next, defaultModel: next.includes(standard) ? standard : first };
}

export function withStandard(preferences: Choice, id: string): Choice {
  const { enabled } = chosenModels(preferences);
  return { enabledModels: [...new Set([...enabled, id])], defaultModel: id };
}

const descriptions = new Map([
  ["gemini-4-hydrogen", "models.descriptionHydrogen"],
  ["gemini-4-neon", "models.descriptionNeon"],
  ["gemini-4-carbon", "models.descriptionCarbon"],
]);

/** The key of a text for a model whose description is our own; others are shown as they are told. */
export function descriptionKey({ id, description }: ListedModel): string | undefined {
  const isOwn = modelCatalog.some((model) => model.id === id && model.description === description);
  return isOwn ? descriptions.get(id) : undefined;
}

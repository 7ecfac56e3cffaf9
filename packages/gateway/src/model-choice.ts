import { type ChatModel, modelCatalog, visibleChatModelIds } from "@zundra/protocol/models";

let activeIds = visibleChatModelIds;

/** Chooses the Gemini models that the whole program offers. */
export function setActiveGeminiModels(ids: readonly string[]): void {
  activeIds = [...ids];
}

export function getActiveGeminiModels(): ChatModel[] {
  return modelCatalog.filter(({ id }) => activeIds.includes(id));
}

import type { Preferences } from "@zundra/protocol/records/preferences";

/** What agents are told of the media features that are on. */
export function capabilities(preferences: Readonly<Preferences>) {
  return {
    googleSearch: preferences.googleSearch,
    urlContext: preferences.urlContext,
    imageGeneration: preferences.imageGeneration,
    imageProvider: preferences.imageProvider,
    imageProviders: preferences.imageProviders,
    geminiImageModel: preferences.geminiImageModel,
    chartRendering: false,
    webSearchSidecar: preferences.googleSearch ? ("gemini" as const) : ("off" as const),
    codeExecution: false,
  };
}

import { isLanguagePreference } from "@zundra/localization/languages";
import { isGeminiModelRef } from "@zundra/protocol/models";
import type { Preferences } from "@zundra/protocol/records/preferences";
import {
  defaultModelEffort,
  enabledModels,
  preferredChatModel,
} from "../chat-view/model-catalog.ts";
import { readStoredLanguage } from "./language-preference.ts";
import { NewestRequest } from "./newest-request.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "./workspace-state.ts";

type PushedPreferences = Parameters<
  Parameters<NonNullable<NonNullable<WorkspaceApi["app"]>["onPreferences"]>>[0]
>[0];

/** What the main process has set for the whole program, as the page knows it. */
export class Settings {
  readonly #state: WorkspaceState;
  readonly #api: WorkspaceApi | undefined;
  readonly #reads = new NewestRequest();

  constructor(state: WorkspaceState, api: WorkspaceApi | undefined) {
    this.#state = state;
    this.#api = api;
  }

  /** Reads everything anew; rejects when a part can't be read, and then changes nothing. */
  readonly refreshSettings = async (): Promise<void> => {
    const isNewest = this.#reads.begin();
    const [settings, key] = await Promise.all([
      this.#api?.settings?.read?.(),
      this.#api?.key?.status?.(),
    ]);
    if (!isNewest()) return;
    const before = this.#state.getSnapshot();
    this.#state.commit({
      ...(settings && {
        settings: {
          ...settings,
          preferences: withLanguage(settings.preferences),
          agentModels: before.settings.agentModels,
        },
        ...composerFollowing(before, settings.preferences),
      }),
      ...key,
    });
  };

  /** Preferences were changed, here or in another window. */
  readonly preferencesChanged = ({ preferences, models }: PushedPreferences): void => {
    const before = this.#state.getSnapshot();
    const merged = { ...before.settings.preferences, ...preferences };
    this.#state.commit({
      settings: { ...before.settings, preferences: merged, ...(models && { models }) },
      ...composerFollowing(before, merged),
    });
  };

  forgetAccount(): void {
    this.#reads.overtake();
  }
}

const withLanguage = (preferences: Preferences): Preferences =>
  isLanguagePreference(preferences.language)
    ? preferences
    : { ...preferences, language: readStoredLanguage() };

/** A new chat can't begin with a Gemini model that the user has put away. */
function composerFollowing(
  { selected, config }: WorkspaceSnapshot,
  preferences: Partial<Preferences>,
): SnapshotPatch {
  const isOffered =
    !preferences.enabledModels?.length || enabledModels(preferences).includes(config.model);
  if (selected !== null || isOffered || !isGeminiModelRef(config.model)) return {};
  const model = preferredChatModel(preferences);
  return { config: { ...config, model, effort: defaultModelEffort(model, config.effort) } };
}

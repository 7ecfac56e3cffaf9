import { isLanguagePreference } from "@zundra/localization/languages";
import { defaultImageModelId } from "@zundra/protocol/image-models";
import { defaultModelId, visibleChatModelIds } from "@zundra/protocol/models";
import type { Preferences } from "@zundra/protocol/records/preferences";
import {
  defaultModelEffort,
  normalizePermission,
  preferredChatModel,
} from "../facts/models/model-catalog.ts";
import { firstCanvasState } from "./canvas/first-canvas.ts";
import { readStoredLanguage } from "./page/language-preference.ts";
import { isAppearance, readStoredAppearance } from "./settings/appearance.ts";
import { firstSidebarState } from "./settings/sidebar-settings.ts";
import type { StoredSettings } from "./settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "./snapshot.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
import type { SnapshotPatch } from "./workspace-state.ts";

/** What holds until the main process has told the user's preferences. */
function firstPreferences(stored: StoredSettings): Partial<Preferences> {
  return {
    googleSearch: true,
    urlContext: true,
    imageGeneration: true,
    chartRendering: false,
    imageProvider: "prefer-codex",
    imageProviders: ["codex", "gemini"],
    geminiImageModel: defaultImageModelId,
    enabledModels: [...visibleChatModelIds],
    defaultModel: defaultModelId,
    customKeyEnabled: true,
    geminiAccessOrder: ["google-subscription", "google-api", "zundra-credits"],
    desktopNotificationPreviews: true,
    appearance: stored.readWord("appearance", isAppearance) ?? readStoredAppearance() ?? "system",
    language: stored.readWord("language", isLanguagePreference) ?? readStoredLanguage(),
  };
}

/** How the account's pages were laid out last time. */
export const rememberedLayout = (stored: StoredSettings): SnapshotPatch => ({
  ...firstCanvasState(stored),
  ...firstSidebarState(stored),
});

/** What a page shows before it has asked anything. `initial` comes last, and has the last word. */
export function firstSnapshot(
  api: WorkspaceApi | undefined,
  stored: StoredSettings,
  initial: Partial<WorkspaceSnapshot> = {},
): WorkspaceSnapshot {
  const preferences = firstPreferences(stored);
  const model = preferredChatModel(initial.settings?.preferences ?? preferences);
  return {
    identity: { status: api?.identity ? "checking" : "preview", user: null },
    coreSetup: { phase: api?.runtime ? "checking" : "ready" },
    initialized: false,
    notice: null,

    module: "work",
    selected: null,
    chat: null,
    chatLoading: false,
    chatLoadFailed: false,
    chats: [],
    projects: [],
    requests: [],
    visibleTurns: 35,
    navigation: { entries: [], cursor: -1 },
    activeGoal: null,
    goalsByChat: {},
    restoreConflict: null,
    schedules: [],

    personalBots: [],
    personalBotsUid: null,
    personalBotsLoaded: false,
    personalBotsFailed: false,
    personalBotsChiefFailed: false,

    draft: "",
    attachments: [],
    replyTarget: null,
    workflowMode: null,
    agent: "zundra",
    config: {
      model,
      effort: defaultModelEffort(model),
      permission: normalizePermission(initial.config?.permission ?? stored.read("permission")),
      scope: "scratch",
      cwd: null,
    },
    projectId: null,
    stagedChatId: null,
    busy: false,
    draftRecovery: false,
    draftSaveErrors: [],

    runtimePreparations: {},
    runtimePreparationDetails: {},
    accountConnections: {},
    browserHandovers: [],
    computerHandovers: [],

    settings: { preferences, models: [] },
    hasKey: false,
    keyLoading: false,
    keyUnreadable: false,
    surfaces: [],
    extensionsError: "",
    settingsOpen: false,
    settingsTab: "general",
    settingsSection: null,

    ...firstCanvasState(stored),
    ...firstSidebarState(stored),
    ...initial,
  };
}

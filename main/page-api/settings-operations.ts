import { readChatGPTAuth } from "@zundra/gateway/codex-config";
import { getActiveGeminiModels } from "@zundra/gateway/model-choice";
import type { GeminiModels } from "@zundra/gateway/model-list";
import {
  getVisibleGeminiChatModels,
  MODEL_DOCS_CHECKED_AT,
  modelCatalog,
} from "@zundra/protocol/models";
import type { AgentStatus, RuntimeSetup } from "@zundra/protocol/records/agents";
import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import type { Application } from "@zundra/shell/desktop-shell";
import type { Billing } from "../billing/billing.ts";
import { inBackground } from "../in-background.ts";
import type { DesktopNotifications } from "../notifications/desktop-notifications.ts";
import { NOTIFICATION_EVENT_PREFERENCES } from "../notifications/event-notices.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { PreferencePatch } from "../preferences/preferences.ts";
import type { ProgramLife } from "../program-life.ts";
import type { HandlersOf } from "./handlers.ts";

export interface SettingsOperationsOptions {
  application: Pick<Application, "version" | "shellVersion" | "engineVersion">;
  windows: OpenWindows;
  life: ProgramLife;
  preferences: PreferenceStore;
  billing: Pick<Billing, "resolveActiveBillingSource">;
  geminiModels: Pick<GeminiModels, "fetchGeminiModels">;
  syncAccountEntitlements: () => Promise<void>;
  primaryRuntime: { readonly status: RuntimeSetup };
  notifications: Pick<DesktopNotifications, "clear" | "dismissKinds">;
  agents: () => Promise<AgentStatus[]>;
  /** Of the Codex tool that is used; nothing while there is none. */
  codexVersion: () => string | undefined;
  /** The Google account whose AI plan can pay. */
  googleAccount: () => Promise<GoogleAccountState>;
  /** Makes menus speak the language of the preferences. */
  applyLanguage: () => void;
  applyAppearance: () => void;
  preferencesChanged: () => void;
}

export function settingsOperations(options: SettingsOperationsOptions): HandlersOf<"settings"> {
  const { application, windows, life, preferences, billing, notifications } = options;

  const update = (patch: PreferencePatch) => {
    preferences.update(patch);
    if ("language" in patch) options.applyLanguage();
    dismissUnwanted(patch, notifications);
    options.applyAppearance();
    options.preferencesChanged();
    windows.broadcast("app:preferences", {
      preferences: preferences.current,
      models: getActiveGeminiModels(),
    });
    return preferences.current;
  };

  return {
    async "settings:read"(_page, asked) {
      inBackground(options.syncAccountEntitlements());
      const { engine, version = null } = options.primaryRuntime.status;
      const [agents, googleSubscription, known] = await Promise.all([
        options.agents(),
        options.googleAccount(),
        options.geminiModels.fetchGeminiModels({ forced: asked?.refreshModels === true }),
      ]);
      const visible = getVisibleGeminiChatModels(known.chatModels);
      const hasCodexAccount = agents.some(({ id, signedIn }) => id === "codex" && signedIn);
      return {
        preferences: preferences.current,
        googleSubscription,
        billingSource: billing.resolveActiveBillingSource(googleSubscription.connected),
        models: getActiveGeminiModels(),
        availableModels: visible.length > 0 ? visible : getVisibleGeminiChatModels(modelCatalog),
        discoveredModels: [],
        imageModels: [...known.imageModels],
        modelsSource: known.source,
        agents,
        checkedAt: MODEL_DOCS_CHECKED_AT,
        appVersion: application.version,
        shellVersion: application.shellVersion,
        pageEngineVersion: application.engineVersion,
        codexLoginAvailable: hasCodexAccount || readChatGPTAuth(),
        codexInferenceAvailable: hasCodexAccount,
        engineVersion: options.codexVersion() ?? null,
        primaryEngine: engine,
        primaryEngineVersion: version,
      };
    },
    "settings:update": (_page, patch) => life.serialize(() => update(patch)),
  };
}

/** Takes away the notices on screen that the user no longer wants to get. */
function dismissUnwanted(
  patch: PreferencePatch,
  notifications: SettingsOperationsOptions["notifications"],
): void {
  const isOff = (preference: string) => patch[preference] === false;
  if (isOff("desktopNotifications") || isOff("desktopNotificationPreviews")) notifications.clear();
  const kinds = Object.entries(NOTIFICATION_EVENT_PREFERENCES)
    .filter(([, preference]) => isOff(preference))
    .map(([kind]) => kind);
  if (kinds.length > 0) notifications.dismissKinds(kinds);
}

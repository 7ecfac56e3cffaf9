import { isLanguagePreference } from "@zundra/localization/languages";
import { isGeminiModelRef } from "@zundra/protocol/models";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { Preferences, SettingsSnapshot } from "@zundra/protocol/records/preferences";
import { chooseGeminiAccess } from "../../facts/models/gemini-access.ts";
import {
  defaultModelEffort,
  enabledModels,
  preferredChatModel,
} from "../../facts/models/model-catalog.ts";
import { NewestRequest } from "../newest-request.ts";
import { readStoredLanguage } from "../page/language-preference.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";

type Patch = Partial<Preferences>;
type PushedPreferences = Parameters<
  Parameters<NonNullable<NonNullable<WorkspaceApi["app"]>["onPreferences"]>>[0]
>[0];
type AccountEvent = Extract<WorkbenchEvent, { type: "account-updated" }>;

interface SettingsOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  notifyError: (error: unknown) => void;
  /** Chooses another model for the open chat. */
  changeModel: (model: string) => Promise<void>;
}

interface RefreshOptions {
  /** Asks again which models there are. */
  refreshModels?: boolean;
}

/** What the main process has set for the whole program, as the page knows it. */
export class Settings {
  readonly #options: SettingsOptions;
  readonly #reads = new NewestRequest();
  readonly #surfaceReads = new NewestRequest();
  /** Readings under way: what changes meanwhile isn't in them. */
  #reading = 0;
  #newestRead: Promise<void> | undefined;
  /** Changes that aren't confirmed yet. */
  #changes: readonly Patch[] = [];

  constructor(options: SettingsOptions) {
    this.#options = options;
  }

  /** Reads everything anew; rejects when a part can't be read, and then changes nothing. */
  readonly refreshSettings = (options: RefreshOptions = {}): Promise<void> => {
    this.#newestRead = this.#read(options);
    return this.#newestRead;
  };

  async #read({ refreshModels }: RefreshOptions): Promise<void> {
    const { api } = this.#options;
    const isNewest = this.#reads.begin();
    this.#reading += 1;
    const [settings, key] = await Promise.all([
      api?.settings?.read?.(refreshModels ? { refreshModels } : undefined),
      api?.key?.status?.(),
    ]).finally(() => (this.#reading -= 1));
    // Whoever waited for this one waits for the newer one.
    if (!isNewest()) return this.#newestRead;
    this.receive(settings, key);
    return undefined;
  }

  /** Takes what was answered, now or the last time. */
  readonly receive = (settings?: SettingsSnapshot, key?: { hasKey: boolean }): void => {
    const { state } = this.#options;
    const before = state.getSnapshot();
    const preferences = settings && this.#withChanges(withLanguage(settings.preferences));
    state.commit({
      ...(preferences && {
        settings: { ...settings, preferences, agentModels: before.settings.agentModels },
        ...composerFollowing(before, preferences),
      }),
      ...key,
    });
  };

  /** Shows a change at once. Takes it back, tells why and rejects when it can't be made. */
  readonly updatePreferences = async (patch: Patch): Promise<void> => {
    const { api, state, notifyError } = this.#options;
    if (patch.language !== undefined && !isLanguagePreference(patch.language)) {
      throw new Error("Unsupported app language.");
    }
    const isSameAccount = state.noteAccount();
    const { settings } = state.getSnapshot();
    this.#changes = [...this.#changes, patch];
    this.#show(patch, changesAccess(patch) ? { billingSource: null } : {});
    try {
      await api?.settings?.update?.(patch);
      this.#forget(patch);
      if (!isSameAccount()) return;
      const isMore = changesAccess(patch) || changesModels(patch);
      if (isMore || this.#reading > 0) await this.refreshSettings();
      await this.#followModel(patch);
    } catch (error) {
      this.#forget(patch);
      if (isSameAccount()) {
        this.#takeBack(patch, settings.preferences);
        notifyError(error);
      }
      throw error;
    }
  };

  /** Preferences were changed, here or in another window. */
  readonly preferencesChanged = ({ preferences, models }: PushedPreferences): void => {
    this.#show(this.#withChanges(preferences), models ? { models } : {});
    // Whatever the next event brings is read then.
    if (this.#reading > 0) this.refreshSettings().catch(() => undefined);
  };

  readonly refreshSurfaces = async (): Promise<void> => {
    const { api, state } = this.#options;
    const isNewest = this.#surfaceReads.begin();
    const surfaces = await api?.surfaces?.status?.();
    if (isNewest()) state.commit({ surfaces: surfaces ?? [] });
  };

  /** Takes over what is known of the Google account; nothing was said of who pays when that is missing. */
  readonly applyGoogleSubscription = ({
    googleSubscription,
    billingSource,
  }: Pick<AccountEvent, "googleSubscription" | "billingSource">): void => {
    if (!googleSubscription) return;
    const { state } = this.#options;
    const before = state.getSnapshot();
    const settings = { ...before.settings, googleSubscription };
    const access = chooseGeminiAccess({ ...before, settings });
    const isKeyFirst =
      before.hasKey && billingSource !== "google-subscription" && access === "google-api";
    const payer = isKeyFirst ? access : (billingSource ?? access);
    state.commit({ settings: { ...settings, billingSource: payer } });
  };

  forgetAccount(): void {
    this.#reads.overtake();
    this.#newestRead = undefined;
    this.#surfaceReads.overtake();
    this.#changes = [];
  }

  #withChanges<Whole extends Patch>(preferences: Whole): Whole {
    return Object.assign({ ...preferences }, ...this.#changes) as Whole;
  }

  #forget(patch: Patch): void {
    this.#changes = this.#changes.filter((other) => other !== patch);
  }

  #show(patch: Patch, more: Partial<WorkspaceSnapshot["settings"]> = {}): void {
    const { state } = this.#options;
    const before = state.getSnapshot();
    const preferences = { ...before.settings.preferences, ...patch };
    state.commit({
      settings: { ...before.settings, ...more, preferences },
      ...composerFollowing(before, preferences),
    });
  }

  /** What nobody has changed since is as it was. */
  #takeBack(patch: Patch, before: Patch): void {
    const now = this.#options.state.getSnapshot().settings.preferences;
    const names = Object.keys(patch) as (keyof Patch)[];
    const own = names.filter((name) => now[name] === patch[name]);
    this.#show(Object.fromEntries(own.map((name) => [name, before[name]])));
  }

  /** Who chooses another model for everything, or puts one away, means what is open, too. */
  async #followModel({ defaultModel, enabledModels: enabled }: Patch): Promise<void> {
    const { state, changeModel } = this.#options;
    const { selected, chat, config, settings } = state.getSnapshot();
    const model = chat?.model ?? config.model;
    if (!isGeminiModelRef(model)) return;
    if (defaultModel?.trim() && selected === null) await changeModel(defaultModel.trim());
    else if (enabled?.length && !enabled.includes(model)) {
      await changeModel(preferredChatModel(settings.preferences));
    }
  }
}

const changesAccess = (patch: Patch) => "geminiAccessOrder" in patch || "customKeyEnabled" in patch;
const modelNames = [
  "enabledModels",
  "defaultModel",
  "geminiImageModel",
  "imageProviders",
  "imageProvider",
];
const changesModels = (patch: Patch) => modelNames.some((name) => name in patch);

const withLanguage = (preferences: Preferences): Preferences =>
  isLanguagePreference(preferences.language)
    ? preferences
    : { ...preferences, language: readStoredLanguage() };

/** A new chat can't begin with a Gemini model that the user has put away. */
function composerFollowing(
  { selected, config }: WorkspaceSnapshot,
  preferences: Patch,
): SnapshotPatch {
  const isOffered =
    !preferences.enabledModels?.length || enabledModels(preferences).includes(config.model);
  if (selected !== null || isOffered || !isGeminiModelRef(config.model)) return {};
  const model = preferredChatModel(preferences);
  return { config: { ...config, model, effort: defaultModelEffort(model, config.effort) } };
}

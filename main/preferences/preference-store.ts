import { setActiveGeminiModels } from "@zundra/gateway/model-choice";
import type { Preferences } from "@zundra/protocol/records/preferences";
import { type Customized, PreferencesFile } from "./preferences-file.ts";
import { defaultPreferences, patchedPreferences, type PreferencePatch } from "./preferences.ts";

/** What the user has set for the whole program. It is read when the program starts, and then only written. */
export class PreferenceStore {
  readonly #file: PreferencesFile;
  #customized: Customized = { computerUse: false, blockedApps: false };
  #current = defaultPreferences();

  constructor(path: string, onProblem: (error: unknown) => void) {
    this.#file = new PreferencesFile(path, onProblem);
  }

  get current(): Readonly<Preferences> {
    return this.#current;
  }

  load(): void {
    const stored = this.#file.read();
    if (stored) this.#customized = stored.customized;
    this.applyPreferencePatch(stored?.patch ?? {});
  }

  /** Changes the preferences in memory; values that may not be change nothing. */
  applyPreferencePatch(patch: PreferencePatch): void {
    const { computerUse, blockedApps } = this.#customized;
    this.#use(patchedPreferences(this.#current, patch), {
      computerUse: computerUse || typeof patch.computerUseEnabled === "boolean",
      blockedApps: blockedApps || Array.isArray(patch.computerUseBlockedApps),
    });
  }

  /** Changes and saves the preferences. What can't be saved doesn't count either. */
  update(patch: PreferencePatch): void {
    const [preferences, customized] = [this.#current, this.#customized];
    this.applyPreferencePatch(patch);
    try {
      this.#file.write(this.#current, this.#customized);
    } catch (error) {
      this.#use(preferences, customized);
      throw error;
    }
  }

  #use(preferences: Preferences, customized: Customized): void {
    this.#current = preferences;
    this.#customized = customized;
    setActiveGeminiModels(preferences.enabledModels);
  }
}

import { setActiveGeminiModels } from "@zundra/gateway/model-choice";
import type { Preferences } from "@zundra/protocol/records/preferences";
import { type Customized, PreferencesFile } from "./preferences-file.ts";
import { defaultPreferences, patchedPreferences, type PreferencePatch } from "./preferences.ts";

/** What the user has set for the whole program. It is read when the program starts, and then only written. */
export class PreferenceStore {
  readonly #file: PreferencesFile;
  readonly #customized: Customized = { computerUse: false, blockedApps: false };
  #current = defaultPreferences();

  constructor(path: string) {
    this.#file = new PreferencesFile(path);
  }

  get current(): Readonly<Preferences> {
    return this.#current;
  }

  load(): void {
    const stored = this.#file.read();
    Object.assign(this.#customized, stored?.customized);
    this.applyPreferencePatch(stored?.patch ?? {});
  }

  /** Changes the preferences in memory; values that may not be change nothing. */
  applyPreferencePatch(patch: PreferencePatch): void {
    this.#current = patchedPreferences(this.#current, patch);
    if (typeof patch.computerUseEnabled === "boolean") this.#customized.computerUse = true;
    if (Array.isArray(patch.computerUseBlockedApps)) this.#customized.blockedApps = true;
    setActiveGeminiModels(this.#current.enabledModels);
  }

  save(): void {
    this.#file.write(this.#current, this.#customized);
  }
}

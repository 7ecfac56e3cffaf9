import { settingsLocation } from "../chat-view/settings-location.ts";
import { clampSidebarWidth, storedSidebarFields } from "./sidebar-settings.ts";
import type { StoredSettings } from "./stored-settings.ts";
import type { SnapshotPatch, WorkspaceState } from "./workspace-state.ts";

/** Settings, sidebar and search: what is open, how wide it is, and what of that is remembered. */
export class Ui {
  readonly #state: WorkspaceState;
  readonly #stored: StoredSettings;

  constructor(state: WorkspaceState, stored: StoredSettings) {
    this.#state = state;
    this.#stored = stored;
  }

  readonly setUi = (patch: SnapshotPatch): void => {
    const { settingsTab } = this.#state.getSnapshot();
    const next = { ...patch, ...settingsPlace(patch, settingsTab) };
    if (patch.sidebarWidth !== undefined) {
      next.sidebarWidth = clampSidebarWidth(patch.sidebarWidth);
      this.#stored.save("sidebarWidth", next.sidebarWidth);
      this.#stored.save("sidebarWidthCustomV2", true);
    }
    for (const name of storedSidebarFields) {
      if (patch[name] !== undefined) this.#stored.save(name, patch[name]);
    }
    this.#state.commit(next);
  };
}

/** Links may name a place of the settings that has moved since. */
function settingsPlace(patch: SnapshotPatch, currentTab: string): SnapshotPatch {
  const { settingsOpen, settingsTab, settingsSection } = patch;
  const leavesSection = settingsOpen === false || (settingsTab && settingsSection === undefined);
  if (!leavesSection && !settingsTab && settingsSection === undefined) return {};
  const section = leavesSection ? null : settingsSection;
  const place = settingsLocation(settingsTab ?? currentTab, section);
  return { settingsTab: place.tab, settingsSection: place.section };
}

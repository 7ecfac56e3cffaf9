import { isZundraAgent } from "@zundra/protocol/engine-identity";
import {
  clampDrawerWidth,
  clampStageWidth,
  normalizeStageRatio,
  normalizeStoredSurfaceWidth,
} from "../facts/layout-rules.ts";
import { normalizeCustomTier, normalizeRefWidth } from "./canvas/first-canvas.ts";
import { settingsLocation } from "./settings/settings-location.ts";
import {
  clampSidebarWidth,
  firstSidebarState,
  storedSidebarFields,
} from "./settings/sidebar-settings.ts";
import type { StoredSettings } from "./settings/stored-settings.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "./workspace-state.ts";

interface UiOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  notifyError: (error: unknown) => void;
}

/** What the user chose for the canvas: under which name it is remembered, and what it may be. */
const canvasSettings = {
  userDrawerWidth: [
    "userDrawerWidthPxV1",
    (value: unknown) => normalizeStoredSurfaceWidth("drawer", value),
  ],
  userStageWidth: [
    "userStageWidthPxV1",
    (value: unknown) => normalizeStoredSurfaceWidth("stage", value),
  ],
  userStageRatio: ["userStageRatioV1", normalizeStageRatio],
  userStageRefWidth: ["userStageRefWidthPxV1", normalizeRefWidth],
  userStageCustomTier: ["userStageCustomTierV1", normalizeCustomTier],
} as const;

/** Settings, sidebar, panels and search: what is open, how wide it is, and what of that is remembered. */
export class Ui {
  readonly #options: UiOptions;

  constructor(options: UiOptions) {
    this.#options = options;
  }

  readonly setUi = (patch: SnapshotPatch): void => {
    const { state, stored } = this.#options;
    const { settingsTab } = state.getSnapshot();
    const next: Record<string, unknown> = { ...patch, ...settingsPlace(patch, settingsTab) };
    if (patch.sidebarWidth !== undefined) {
      next.sidebarWidth = clampSidebarWidth(patch.sidebarWidth);
      stored.save("sidebarWidth", next.sidebarWidth);
      stored.save("sidebarWidthCustomV2", true);
    }
    for (const [field, [name, normalize]] of Object.entries(canvasSettings)) {
      if (!(field in patch)) continue;
      next[field] = normalize(next[field]);
      stored.save(name, next[field]);
    }
    if (patch.drawerWidth !== undefined) next.drawerWidth = clampDrawerWidth(patch.drawerWidth);
    if (patch.stageWidth !== undefined) next.stageWidth = clampStageWidth(patch.stageWidth);
    for (const name of storedSidebarFields) {
      if (patch[name] !== undefined) stored.save(name, patch[name]);
    }
    state.commit(next);
  };

  /** Pins, their order and what is folded are the same in every window. */
  readonly followOtherWindows = (): (() => void) => {
    const { state, stored } = this.#options;
    return stored.onChange(storedSidebarFields, (name) =>
      state.commit({ [name]: firstSidebarState(stored)[name] }),
    );
  };

  /** The user opens or closes the sidebar, and finds it so next time. */
  readonly showSidebar = (isShown: boolean): void => {
    this.#options.stored.save("sidebarCollapsed", !isShown);
    this.setUi({ sidebarCollapsed: !isShown });
  };

  readonly openCodeSearch = (codeSearchQuery = ""): void =>
    this.#options.state.commit({ codeSearchOpen: true, codeSearchQuery });
  readonly closeCodeSearch = (): void => this.#options.state.commit({ codeSearchOpen: false });

  readonly openTaskPanel = async (): Promise<void> => {
    const { api, state, notifyError } = this.#options;
    state.commit({ taskPanelOpen: true });
    const { chat } = state.getSnapshot();
    try {
      // Other agents tell of theirs by themselves.
      if (chat && isZundraAgent(chat.agent ?? "zundra")) await api?.agentTasks?.refresh?.(chat.id);
    } catch (error) {
      notifyError(error);
    }
  };
  readonly closeTaskPanel = (): void => this.#options.state.commit({ taskPanelOpen: false });

  readonly closeChatDetails = (): void =>
    this.#options.state.commit({ chatDetailsPanel: undefined });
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

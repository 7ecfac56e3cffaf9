import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import {
  baseStageWidth,
  canvasSurfaceFor,
  type CanvasSurface,
  canvasTier,
  clampDrawerWidth,
  clampStageWidth,
  defaultSidebarWidth,
} from "../../facts/layout-rules.ts";
import type { ClientProfile } from "../page/client-profile.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { Ui } from "../ui.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { SnapshotPatch, WorkspaceState } from "../workspace-state.ts";
import { shownItem } from "./canvas-tabs.ts";
import { canvasPanelWidth, CanvasWidths } from "./canvas-widths.ts";
import { WindowFit } from "./window-fit.ts";
import { isSidebarInTheWay, threeColumnsWidth, windowRoom } from "./window-room.ts";

export interface CanvasLayoutOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  stored: StoredSettings;
  ui: Pick<Ui, "setUi">;
  clientProfile: ClientProfile;
}

const drawerWidth = 396;

const noUserStage = {
  userStageWidth: null,
  userStageRatio: null,
  userStageRefWidth: null,
  userStageCustomTier: null,
} satisfies SnapshotPatch;

/** How wide the canvas, the sidebar and the window around them are. */
export class CanvasLayout {
  readonly #options: CanvasLayoutOptions;
  readonly #widths = new CanvasWidths();
  readonly #fit: WindowFit;
  /** Who had the last word on the sidebar since the canvas opened. */
  #sidebarOwner: "canvas" | "user" | undefined;
  /** What the canvas itself is about to change. */
  #askedCollapsed: boolean | undefined;

  constructor(options: CanvasLayoutOptions) {
    this.#options = options;
    this.#fit = new WindowFit(options.api);
    options.state.addRule(this.#widths);
    options.state.addRule({ settle: this.#settleSidebar });
    options.state.addRule(this.#fit);
  }

  readonly resizeCanvas = (
    surface: CanvasSurface,
    given: number,
    ratio?: number,
    { shellWidth, kind }: { shellWidth?: number | null; kind?: string } = {},
  ): void => {
    const { state, ui } = this.#options;
    if (surface === "drawer") {
      const width = clampDrawerWidth(given);
      ui.setUi({ drawerWidth: width, userDrawerWidth: width });
      return;
    }
    this.#widths.forgetOpening();
    const width = clampStageWidth(given);
    const tier = kind ? canvasTier(kind || state.getSnapshot().canvasItem?.kind) : "compact";
    ui.setUi({
      stageWidth: width,
      userStageWidth: width,
      ...(ratio !== undefined && { userStageRatio: ratio }),
      ...(shellWidth !== undefined && { userStageRefWidth: shellWidth }),
      ...(tier !== "compact" && { userStageCustomTier: tier }),
    });
  };

  readonly resetCanvasSurfaceWidth = (surface: CanvasSurface): void => {
    const { state, ui } = this.#options;
    if (surface === "drawer") {
      ui.setUi({ drawerWidth, userDrawerWidth: null });
      return;
    }
    this.#widths.forgetOpening();
    const stageWidth = baseStageWidth(state.getSnapshot().canvasItem?.kind);
    ui.setUi({ stageWidth, ...noUserStage });
  };

  readonly resetLayout = ({ includeWindow = true } = {}): void => {
    const { api, state, stored, ui } = this.#options;
    const item = shownItem(state.getSnapshot());
    const sidebarWidth = defaultSidebarWidth();
    const stageWidth = baseStageWidth(item?.kind);
    this.#widths.forgetOpening();
    ui.setUi({
      sidebarCollapsed: false,
      canvasExpanded: false,
      sidebarWidth,
      drawerWidth,
      stageWidth,
      userDrawerWidth: null,
      ...noUserStage,
    });
    stored.save("sidebarWidthCustomV2", false);
    if (!includeWindow) return;
    const isDrawer = item && canvasSurfaceFor(item.kind) === "drawer";
    const panel = item && {
      tier: canvasTier(item.kind),
      panelWidth: isDrawer ? drawerWidth : stageWidth,
    };
    const layout = { canvasOpen: item !== undefined, ...panel, sidebarWidth };
    api?.app?.resetWindowLayout?.(layout as never).catch(() => undefined);
  };

  /** What follows for the sidebar when an item opens. */
  roomFor(item: CanvasItem): SnapshotPatch {
    const { api, state, clientProfile } = this.#options;
    const snapshot = state.getSnapshot();
    const canGrow = Boolean(api?.app?.setCanvasOpenSync ?? api?.app?.setCanvasOpen);
    const room = windowRoom(canGrow);
    const isFixed = snapshot.sidebarCollapsed || this.#sidebarOwner === "user";
    if (!room || isFixed || clientProfile.shell === "mobile") return {};
    const panelWidth = canvasPanelWidth(snapshot, item.kind);
    if (!isSidebarInTheWay(room, snapshot, item.kind, panelWidth)) return {};
    this.#sidebarOwner = "canvas";
    this.#askedCollapsed = true;
    return { sidebarCollapsed: true };
  }

  /** What follows for widths and sidebar when only `tabs` are left. */
  afterClosing(tabs: readonly CanvasItem[], shown: CanvasItem): SnapshotPatch {
    const snapshot = this.#options.state.getSnapshot();
    const stage = tabs.filter(({ kind }) => canvasSurfaceFor(kind) === "stage");
    const widest = Math.max(0, ...stage.map(({ kind }) => baseStageWidth(kind)));
    const isStage = canvasSurfaceFor(shown.kind) === "stage";
    const shrinks = isStage && snapshot.userStageWidth === null && widest > 0;
    const room = windowRoom(false);
    const hasRoom =
      this.#sidebarOwner === "canvas" &&
      room !== undefined &&
      stage.every(
        ({ kind }) =>
          room.width >= threeColumnsWidth(kind, snapshot.sidebarWidth, baseStageWidth(kind)),
      );
    if (hasRoom) {
      this.#sidebarOwner = undefined;
      this.#askedCollapsed = false;
    }
    return {
      ...(shrinks && widest < snapshot.stageWidth && { stageWidth: widest }),
      ...(hasRoom && { sidebarCollapsed: false }),
    };
  }

  stop(): void {
    this.#fit.stop();
  }

  /** A sidebar that made room comes back with the end of the canvas, unless the user has decided otherwise. */
  readonly #settleSidebar = (
    next: WorkspaceSnapshot,
    before: WorkspaceSnapshot,
    patch: SnapshotPatch,
  ): SnapshotPatch | undefined => {
    const isOpen = shownItem(next) !== undefined;
    const wasOpen = shownItem(before) !== undefined;
    if (patch.sidebarCollapsed !== undefined) {
      if (patch.sidebarCollapsed !== this.#askedCollapsed) this.#sidebarOwner = "user";
      this.#askedCollapsed = undefined;
    }
    if (isOpen) return undefined;
    const comesBack = wasOpen && this.#sidebarOwner === "canvas" && next.sidebarCollapsed;
    this.#sidebarOwner = undefined;
    return comesBack && patch.sidebarCollapsed === undefined
      ? { sidebarCollapsed: false }
      : undefined;
  };
}

import {
  baseStageWidth,
  clampDrawerWidth,
  normalizeStageRatio,
  normalizeStoredSurfaceWidth,
} from "../../facts/layout-rules.ts";
import type { StoredSettings } from "../settings/stored-settings.ts";
import type { CanvasState } from "../snapshot.ts";

/** The width of the window when the user chose that of the stage. */
export function normalizeRefWidth(value: unknown): number | null {
  const width = typeof value === "number" ? value : 0;
  return Number.isFinite(width) && width >= 480 ? Math.round(width) : null;
}

export const normalizeCustomTier = (value: unknown): "reader" | "stage" | null =>
  value === "reader" || value === "stage" ? value : null;

/** A closed canvas, as wide as the user last had it. */
export function firstCanvasState(stored: StoredSettings): CanvasState {
  const userDrawerWidth = normalizeStoredSurfaceWidth("drawer", stored.read("userDrawerWidthPxV1"));
  const userStageWidth = normalizeStoredSurfaceWidth("stage", stored.read("userStageWidthPxV1"));
  return {
    canvasOpen: false,
    canvasItem: null,
    canvasTabs: [],
    canvasViewMode: null,
    canvasSwitcherTab: null,
    canvasChangesScope: "all",
    canvasExpanded: false,
    drawerWidth: clampDrawerWidth(userDrawerWidth),
    stageWidth: userStageWidth ?? baseStageWidth(null),
    userDrawerWidth,
    userStageWidth,
    userStageRatio: normalizeStageRatio(stored.read("userStageRatioV1")),
    userStageRefWidth: normalizeRefWidth(stored.read("userStageRefWidthPxV1")),
    userStageCustomTier: normalizeCustomTier(stored.read("userStageCustomTierV1")),
    artifactUnseen: {},
    directoryPaths: {},
    sideQuestions: {},
  };
}

import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import {
  baseStageWidth,
  canvasSurfaceFor,
  clampDrawerWidth,
  clampStageWidth,
  isWideKind,
} from "../../facts/layout-rules.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { CommitRule, SnapshotPatch } from "../workspace-state.ts";
import { shownItem, surfaceOf } from "./canvas-tabs.ts";

type Kind = CanvasItem["kind"];
type Widths = Pick<
  WorkspaceSnapshot,
  "drawerWidth" | "stageWidth" | "userDrawerWidth" | "userStageWidth" | "userStageCustomTier"
>;

/** What was wide enough for reading isn't for pages. */
const isTooNarrow = ({ userStageWidth, userStageCustomTier }: Widths, kind: Kind) =>
  isWideKind(kind) &&
  userStageCustomTier === "reader" &&
  (userStageWidth ?? 0) < baseStageWidth(kind);

/** As wide as the panel of an item is shown. */
export function canvasPanelWidth(widths: Widths, kind: Kind): number {
  if (canvasSurfaceFor(kind) === "drawer") return clampDrawerWidth(widths.drawerWidth);
  const base = baseStageWidth(kind);
  const width = clampStageWidth(widths.stageWidth, base);
  return isTooNarrow(widths, kind) ? Math.max(width, base) : width;
}

/** Gives each item that opens the width that the user chose, or the one that suits it. */
export class CanvasWidths implements CommitRule {
  /** It is still being read, so that nobody knows yet how wide it should be. */
  #openingId: string | undefined;

  /** Whatever the user chooses now, counts. */
  forgetOpening(): void {
    this.#openingId = undefined;
  }

  settle(
    next: WorkspaceSnapshot,
    before: WorkspaceSnapshot,
    patch: SnapshotPatch,
  ): SnapshotPatch | undefined {
    const item = shownItem(next);
    const last = shownItem(before);
    if (item === last) return undefined;
    const surface = surfaceOf(item);
    if (!item || surface === "drawer") this.#openingId = undefined;
    if (surface === "drawer" && patch.drawerWidth === undefined) {
      return { drawerWidth: clampDrawerWidth(next.userDrawerWidth) };
    }
    if (!item || surface !== "stage" || patch.stageWidth !== undefined) return undefined;
    const stageWidth = this.#stageWidth(next, item, surfaceOf(last) === "stage");
    return stageWidth === next.stageWidth ? undefined : { stageWidth };
  }

  #stageWidth(next: WorkspaceSnapshot, item: CanvasItem, wasOpen: boolean): number {
    const { kind, id, loading } = item;
    const base = baseStageWidth(kind);
    const wanted = isTooNarrow(next, kind) ? null : next.userStageWidth;
    const isOpening = this.#openingId === id;
    this.#openingId = loading && (isOpening || !wasOpen) ? id : undefined;
    if (!wasOpen) return wanted ?? base;
    if (wanted !== null) return next.stageWidth;
    return isOpening ? base : Math.max(next.stageWidth, base);
  }
}

import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { upsertCanvasTab } from "../../facts/artifacts/canvas-items.ts";
import { canvasSurfaceFor } from "../../facts/layout-rules.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { CommitRule, SnapshotPatch } from "../workspace-state.ts";

type Shown = Pick<WorkspaceSnapshot, "canvasOpen" | "canvasItem">;

/** What is open beside the chat, if anything. */
export const shownItem = ({ canvasOpen, canvasItem }: Shown): CanvasItem | undefined =>
  (canvasOpen && canvasItem) || undefined;

export const surfaceOf = (item: CanvasItem | undefined) => item && canvasSurfaceFor(item.kind);

/** Tabs follow what is opened, and end with their chat. */
export const canvasTabsRule: CommitRule = {
  settle(next, before, patch) {
    const isOtherChat = next.selected !== before.selected;
    const isClosed = patch.canvasOpen === false || patch.canvasItem === null;
    const isLeft = isClosed || isOtherChat || next.module !== before.module;
    const isNarrow = surfaceOf(next.canvasItem ?? undefined) === "drawer";
    const tabs = patch.canvasTabs ?? tabsAfter(next, isOtherChat, patch);
    const follows: SnapshotPatch = {
      ...(next.canvasExpanded && (isLeft || isNarrow) && { canvasExpanded: false }),
      ...((isClosed || isOtherChat) && {
        canvasSwitcherTab: patch.canvasSwitcherTab ?? null,
        canvasChangesScope: patch.canvasChangesScope ?? "all",
      }),
      ...(tabs !== next.canvasTabs && { canvasTabs: tabs }),
    };
    return Object.keys(follows).length > 0 ? follows : undefined;
  },
};

function tabsAfter(
  next: WorkspaceSnapshot,
  isOtherChat: boolean,
  { canvasItem }: SnapshotPatch,
): readonly CanvasItem[] {
  const { canvasTabs: tabs, selected, projectPreviews } = next;
  if (canvasItem === null) return tabs.length > 0 ? [] : tabs;
  if (canvasItem) return upsertCanvasTab(tabs, canvasItem, selected, projectPreviews);
  const item = shownItem(next);
  if (item && tabs.length === 0) return [item];
  if (!isOtherChat || selected === null) return tabs;
  const own = tabs.filter(({ chatId }) => !chatId || chatId === selected);
  return own.length < tabs.length ? own : tabs;
}

const groupOf = ({ kind }: CanvasItem) => (canvasSurfaceFor(kind) === "drawer" ? kind : "stage");

/** The tab that takes the place of a closed one: the next of the same side of the window, or its last. */
export function tabAfterClosing(
  tabs: readonly CanvasItem[],
  closed: CanvasItem,
): CanvasItem | undefined {
  const group = tabs.filter((tab) => groupOf(tab) === groupOf(closed));
  const place = group.indexOf(closed);
  return group[place + 1] ?? group[place - 1];
}

import { t } from "@zundra/localization/strings";
import { itemsForChat } from "@zundra/protocol/chat-list";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { CommitRule } from "../workspace-state.ts";

/**
 * The tab with a chat's schedules. `words`: a request in which nobody found a time; the form opens with it, also in a
 * chat without schedules.
 */
export const scheduleCanvasItem = (chatId: string | null, words?: string): CanvasItem => ({
  id: `schedule:${chatId ?? "new"}`,
  kind: "schedule",
  title: t("schedule.title"),
  ...(chatId !== null && { chatId }),
  ...(words !== undefined && { content: words }),
});

/** There is something to show: schedules of the chat, or words that are to become one. */
const isAlive = (item: CanvasItem, { schedules, selected }: WorkspaceSnapshot) => {
  const isOwn = (item.chatId ?? null) === selected;
  if (item.content !== undefined && isOwn) return true;
  return itemsForChat(schedules, item.chatId).length > 0;
};

/** Tabs with schedules end with their last one. Comes after the rule that keeps the tabs. */
export const scheduleTabsRule: CommitRule = {
  settle(next, _before, patch) {
    const { canvasTabs, canvasItem, selected } = next;
    const mayHaveEnded = "schedules" in patch || "canvasItem" in patch || "selected" in patch;
    if (!mayHaveEnded) return undefined;
    const last = canvasTabs.findLast(({ kind }) => kind === "schedule");
    const tabs = canvasTabs.filter(
      (tab) => tab.kind !== "schedule" || (tab === last && isAlive(tab, next)),
    );
    const isShown = canvasItem?.kind === "schedule";
    const isForeign = isShown && (canvasItem.chatId ?? null) !== selected;
    const hasEnded = isShown && (isForeign || !isAlive(canvasItem, next));
    return {
      ...(tabs.length < canvasTabs.length && { canvasTabs: tabs }),
      ...(hasEnded && {
        canvasItem: null,
        canvasOpen: false,
        canvasExpanded: false,
        scheduleFocusId: undefined,
      }),
    };
  },
};

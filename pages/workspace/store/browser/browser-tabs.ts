import type { BrowserTabState } from "@zundra/protocol/records/browser";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { browserViewKey, isSameCanvasItem } from "../../facts/artifacts/canvas-items.ts";
import { sourceHostName } from "../../facts/links/source-labels.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import { shownItem } from "../canvas/canvas-tabs.ts";

/** What a tab of the canvas shows of its page. */
export type WebTabState = Pick<
  CanvasItem,
  "title" | "navigatedUrl" | "favicon" | "webLoading" | "webAudible" | "webMuted"
>;

/** A tab of its own, even for an address that another one shows already. */
export function newBrowserTab(address: string, chatId?: string, title?: string): CanvasItem {
  const random = Math.random().toString(36).slice(2, 7).padEnd(5, "0");
  const id = `web-tab:${chatId ?? "global"}:${Date.now().toString(36)}-${random}`;
  return {
    id,
    kind: "web",
    browserTabId: id,
    title: title?.trim() || sourceHostName(address).replace(/^www\.(?=.)/, ""),
    url: address,
    webLoading: true,
    ...(chatId && { chatId }),
  };
}

/** Of a page that an agent has opened. */
export const agentsPage = (browserTabId: string, url: string, chatId: string): CanvasItem => ({
  id: `browser-use:${browserTabId}`,
  browserTabId,
  kind: "web",
  title: sourceHostName(url),
  url,
  chatId,
});

export function stateOfTab(state: BrowserTabState): WebTabState {
  const { title, url, hasDocument, error, favicon, loading, audible, muted } = state;
  const hasArrived = hasDocument && !error && /^https?:\/\//i.test(url);
  return {
    title: title.trim(),
    ...(hasArrived && { navigatedUrl: url }),
    ...(favicon && { favicon }),
    webLoading: loading,
    webAudible: audible,
    webMuted: muted,
  };
}

/** The same object where nothing has changed. */
export function withTabState(item: CanvasItem, state: WebTabState): CanvasItem {
  const { favicon: _left, ...rest } = item;
  const next: CanvasItem = { ...rest, ...state, title: state.title || item.title };
  const names = [
    "title",
    "navigatedUrl",
    "favicon",
    "webLoading",
    "webAudible",
    "webMuted",
  ] as const;
  return names.every((name) => next[name] === item[name]) ? item : next;
}

type Shown = Pick<
  WorkspaceSnapshot,
  "canvasOpen" | "canvasItem" | "canvasTabs" | "selected" | "projectPreviews"
>;

/**
 * A page that opens, as its tab goes on: it keeps its place and what the user has written there. Whoever asks again for
 * the page that is shown gets it anew.
 */
export function pageToOpen(item: CanvasItem, snapshot: Shown, isAutomatic = false): CanvasItem {
  if (item.kind !== "web") return item;
  const { canvasItem, canvasTabs, selected, projectPreviews } = snapshot;
  const known = [...(canvasItem ? [canvasItem] : []), ...canvasTabs].find(
    (tab) => tab.kind === "web" && isSameCanvasItem(tab, item, projectPreviews),
  );
  const { navigatedUrl = known?.navigatedUrl, favicon = known?.favicon, refreshToken } = item;
  const isAskedAgain = !isAutomatic && known !== undefined && shownItem(snapshot)?.id === item.id;
  const token = isAskedAgain ? String((Number(known.refreshToken) || 0) + 1) : refreshToken;
  return {
    ...item,
    // The chat may still be without a name of its own: the page stays the same when it gets one.
    browserTabId: browserViewKey(known ?? item, selected),
    ...(navigatedUrl && { navigatedUrl }),
    ...(favicon && { favicon }),
    ...(token && { refreshToken: token }),
  };
}

import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { baseStageWidth, canvasTier } from "../../facts/layout-rules.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { CommitRule } from "../workspace-state.ts";
import { shownItem, surfaceOf } from "./canvas-tabs.ts";
import { canvasPanelWidth } from "./canvas-widths.ts";

/** The chat is held still for at most so many milliseconds. */
const longestTransition = 140;
const narrowestChat = 380;

/** Has the window grow for the canvas, and shrink again; the chat keeps its width meanwhile. */
export class WindowFit implements CommitRule {
  readonly #app: WorkspaceApi["app"];
  #endTransition: (() => void) | undefined;

  constructor(api: WorkspaceApi | undefined) {
    this.#app = api?.app;
  }

  act(now: WorkspaceSnapshot, before: WorkspaceSnapshot): void {
    const item = shownItem(now);
    const last = shownItem(before);
    if (item === last) return;
    const isOther = surfaceOf(item) !== surfaceOf(last);
    const grows = item && last && baseStageWidth(item.kind) > baseStageWidth(last.kind);
    const isWider = grows && surfaceOf(item) === "stage";
    if (isOther || isWider) this.#fit(now, item);
  }

  stop(): void {
    this.#endTransition?.();
  }

  #fit(snapshot: WorkspaceSnapshot, item: CanvasItem | undefined): void {
    const sidebarWidth = snapshot.sidebarCollapsed ? 0 : snapshot.sidebarWidth;
    const panelWidth = item ? canvasPanelWidth(snapshot, item.kind) : 0;
    const target = item && { tier: canvasTier(item.kind), panelWidth, sidebarWidth };
    this.#endTransition?.();
    const { setCanvasOpen, setCanvasOpenSync } = this.#app ?? {};
    if (!setCanvasOpenSync) {
      setCanvasOpen?.(item !== undefined, target).catch(() => undefined);
      return;
    }
    const width = typeof window === "undefined" ? 0 : window.innerWidth;
    try {
      const { resized, targetWidth, deltaWidth } = setCanvasOpenSync(item !== undefined, target);
      if (!resized) return;
      const expected = width > 0 ? width + deltaWidth : targetWidth;
      this.#holdChat(expected, expected - sidebarWidth - panelWidth);
    } catch {
      // The window stays as it is.
    }
  }

  /** Until the window has its new width. */
  #holdChat(expected: number, chatWidth: number): void {
    const root = typeof document === "undefined" ? null : document.getElementById("app");
    if (!root || Math.abs(window.innerWidth - expected) <= 2) return;
    root.dataset.windowTransition = "true";
    root.style.setProperty("--chat-lock-w", `${Math.max(narrowestChat, chatWidth)}px`);
    const end = () => {
      window.removeEventListener("resize", followed);
      clearTimeout(timer);
      delete root.dataset.windowTransition;
      root.style.removeProperty("--chat-lock-w");
      this.#endTransition = undefined;
    };
    const followed = () => {
      if (Math.abs(window.innerWidth - expected) <= 4) end();
    };
    const timer = setTimeout(end, longestTransition);
    window.addEventListener("resize", followed);
    this.#endTransition = end;
  }
}

import type { ShellWindow } from "../desktop-shell.ts";
import type { Page } from "../page/page.ts";
import { BrowserBackedWindow, type ShownWindow } from "./window.ts";

/** The window of the browser that shows one of ours, unless a crash has just taken it. */
export const shownWindowOf = (window: ShellWindow): ShownWindow | undefined =>
  window instanceof BrowserBackedWindow ? window.shown : undefined;

/** The page of the browser that a window shows. */
export const pageOf = (window: ShellWindow): Page | undefined =>
  window instanceof BrowserBackedWindow ? window.contents.page : undefined;

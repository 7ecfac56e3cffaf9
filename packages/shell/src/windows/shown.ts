import type { PageContents, ShellWindow } from "../desktop-shell.ts";
import type { Page } from "../page/page.ts";
import type { ShownWindow } from "./window.ts";

// What the shell itself knows of its windows, beyond what the program sees.
type KnownWindow = ShellWindow & { readonly shown: ShownWindow | undefined };
type KnownContents = PageContents & { readonly page: Page | undefined };

/** The window of the browser that shows one of ours, unless a crash has just taken it. */
export const shownWindowOf = (window: ShellWindow): ShownWindow | undefined =>
  (window as KnownWindow).shown;

/** The page of the browser that a window shows. */
export const pageOf = (window: ShellWindow): Page | undefined =>
  (window.contents as KnownContents).page;

import { join } from "node:path";
import type { DesktopShell, Rectangle, ShellWindow } from "@zundra/shell/desktop-shell";
import { Listeners } from "@zundra/shell/listeners";
import { type Clock, steadyClock } from "@zundra/system/clock";
import { programFolder } from "@zundra/system/program-folder";
import { windowGround } from "../desktop/appearance.ts";
import {
  isActiveWindow,
  type NewWindow,
  type OpenWindow,
  type OpenWindows,
} from "../open-windows.ts";
import { offerContextMenu } from "./context-menu.ts";
import { openLinksOutside } from "./outside-links.ts";
import { rendererEntry } from "./page-entry.ts";
import type { PageBundle, PageBundles } from "./page-loader.ts";
import { minimumSize, visibleWindowBounds } from "./window-bounds.ts";
import { WindowPage } from "./window-page.ts";
import type { WindowPlacement, WindowStateStore } from "./window-state.ts";

export const pageFolder = join(programFolder, "dist", "renderer-dist");

export interface WindowMakerOptions {
  shell: DesktopShell;
  windows: OpenWindows;
  isQuitting: () => boolean;
  /** Nothing when the file of the last run can't be used. */
  stateStore: WindowStateStore | undefined;
  /** The next run begins without the canvas of this one. */
  boundsWithoutCanvas: (open: OpenWindow) => Rectangle;
  /** Where the pages are served while they are worked on. */
  rendererUrl: string | undefined;
  /** Told on macOS, where the program goes on without windows, when one went away. */
  restoreWhenBackgrounded: () => void;
  /** Pages that were installed since; only an installed program has them. */
  bundles?: PageBundles | undefined;
  platform?: NodeJS.Platform;
  clock?: Clock;
}

/** What a window is opened for. */
export type WindowRequest = Omit<NewWindow, "window">;

/** Opens the program's windows, each with its page, and remembers where they are. */
export class WindowMaker {
  readonly #options: WindowMakerOptions;
  readonly #pages = new WeakMap<OpenWindow, WindowPage>();
  readonly #activated = new Listeners<[OpenWindow]>();
  /** The user has the window in front of them, for the first time or again. */
  readonly onActivated = this.#activated.add;

  constructor(options: WindowMakerOptions) {
    this.#options = options;
  }

  /** Resolves when the window is there and its page begins to load. */
  async createWindow(request: WindowRequest): Promise<OpenWindow> {
    const { shell, windows, stateStore, platform = process.platform } = this.#options;
    // Only the first window takes the place of the last run's; others would lie on top of it.
    const placement = request.drafts?.latest ? stateStore?.get() : null;
    const window = await this.#openWindow(placement);
    const open = windows.add({ ...request, window });
    // The system's colours may have become known while it was on its way.
    window.setBackgroundColor(windowGround(shell.theme));

    this.#followState(open);
    if (open.account === undefined) this.#keepPlacement(open);
    if (platform === "darwin") this.#outliveWindow(open);
    offerContextMenu(window.contents, shell);
    openLinksOutside(window.contents, shell.system);
    this.#pages.set(open, this.#openPage(open, request.chatId, placement));
    return open;
  }

  /** The page in `file` is drawn. */
  pageReady(window: OpenWindow, file: string | undefined): void {
    this.#pages.get(window)?.ready(file);
  }

  /** Turns every window to the pages of another bundle. */
  openBundle(bundle: PageBundle): void {
    for (const window of this.#options.windows.all) this.#pages.get(window)?.open(bundle);
  }

  #openWindow(placement: WindowPlacement | null | undefined): Promise<ShellWindow> {
    const { windows, theme } = this.#options.shell;
    const bounds = visibleWindowBounds(placement?.bounds, windows.workAreas());
    return windows.create({
      bounds,
      minimumWidth: Math.min(minimumSize.width, bounds.width),
      minimumHeight: Math.min(minimumSize.height, bounds.height),
      fullScreen: placement?.fullscreen ?? false,
      backgroundColor: windowGround(theme),
      pageArguments: ["--zundra-cloud-workspace"],
    });
  }

  #openPage(
    { window, account }: OpenWindow,
    chatId: string | undefined,
    placement: WindowPlacement | null | undefined,
  ): WindowPage {
    const { shell, rendererUrl, bundles, isQuitting, clock = steadyClock } = this.#options;
    const { packaged } = shell.application;
    const ofAccount = account !== undefined;
    const entry = rendererEntry({ pageFolder, packaged, rendererUrl, chatId, ofAccount });
    const maximized = Boolean(placement?.maximized && !placement.fullscreen);
    return new WindowPage({ window, entry, ofAccount, maximized, bundles, isQuitting, clock });
  }

  #followState(open: OpenWindow): void {
    const { window } = open;
    const tell = () => {
      if (window.isDestroyed()) return;
      const active = isActiveWindow(window);
      window.contents.send("app:window-state", { active });
      if (active) this.#activated.emit(open);
    };
    for (const event of ["focus", "blur", "show", "hide", "minimize", "restore"] as const) {
      window.on(event, tell);
    }
    // Whoever has expanded the panel wants out, and the page hears no keys of its frames.
    window.contents.onFrameEscape(() => window.contents.send("app:preview-escape"));
  }

  #keepPlacement(open: OpenWindow): void {
    const { stateStore, boundsWithoutCanvas } = this.#options;
    const { window } = open;
    const keep = () => {
      if (window.isDestroyed() || window.isMinimized()) return;
      stateStore?.set({
        bounds: boundsWithoutCanvas(open),
        fullscreen: window.isFullScreen(),
        maximized: window.isMaximized(),
      });
    };
    for (const event of ["move", "resize", "enter-full-screen", "leave-full-screen"] as const) {
      window.on(event, keep);
    }
    window.onClose(keep);
  }

  /** Where the program goes on without windows, the last one is only hidden, with its page as it is. */
  #outliveWindow({ window, account }: OpenWindow): void {
    const { windows, isQuitting, restoreWhenBackgrounded } = this.#options;
    window.onClose((event) => {
      const isLast = account === undefined && windows.workspaceWindows.length === 1;
      if (isQuitting() || !isLast) return;
      event.preventDefault();
      window.hide();
      restoreWhenBackgrounded();
    });
    window.on("closed", restoreWhenBackgrounded);
  }
}

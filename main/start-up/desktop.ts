import { join } from "node:path";
import { shellDataFolder } from "@zundra/gateway/home";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { cloudServiceOf } from "../cloud/cloud-service.ts";
import { followAppearance } from "../desktop/appearance.ts";
import { buildMenu } from "../desktop/application-menu.ts";
import { addressIn } from "../desktop/deep-links.ts";
import { OutsideRequests } from "../desktop/outside-requests.ts";
import { inBackground } from "../in-background.ts";
import { type OpenWindow, OpenWindows, sendToWindowWhenReady } from "../open-windows.ts";
import { backgroundRestoration } from "../outside-apps/background-restoration.ts";
import { chatWindowOperations } from "../page-api/chat-window-operations.ts";
import { windowOperations } from "../page-api/window-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { setLanguage, t } from "../texts.ts";
import { CanvasOperations } from "../windows/canvas-operations.ts";
import { WindowMaker } from "../windows/create-window.ts";
import type { PageBundles } from "../windows/page-loader.ts";
import { wantWebPages } from "../windows/web-pages.ts";
import { WindowStateStore } from "../windows/window-state.ts";
import type { ProgramStart } from "./prepare-start.ts";

export interface DesktopOptions extends Pick<ProgramStart, "shell" | "args" | "environment"> {
  home: string;
  life: ProgramLife;
  preferences: PreferenceStore;
  /** Gives outside apps their own settings back. */
  restoreAll: () => Promise<void>;
  hasActiveSession: () => boolean;
  titleOf: (chatId: string) => string | undefined;
  /** Newer pages than the program's own; nothing where none can come. */
  bundles: PageBundles | undefined;
  onProblem: (error: unknown) => void;
}

/** Puts together all that makes, shows and describes windows. None is open yet. */
export function openDesktop(options: DesktopOptions) {
  const { shell, environment, home, life, preferences, restoreAll, hasActiveSession } = options;
  const { application } = shell;
  const windows = new OpenWindows();
  const stateStore = readOrBeginAnew(
    join(home, "window-state.json"),
    options.onProblem,
    () => new WindowStateStore(home),
  );

  const canvas = new CanvasOperations(() => shell.windows.workAreas());
  const maker = new WindowMaker({
    shell,
    windows,
    isQuitting: () => life.quitting,
    stateStore,
    boundsWithoutCanvas: (open) => canvas.boundsWithoutCanvas(open),
    rendererUrl: environment.rendererUrl,
    restoreWhenBackgrounded: () => restoreWhenBackgrounded(),
    bundles: options.bundles,
  });
  const createWindow = () => maker.createWindow({});
  const requests = new OutsideRequests({ windows, life, createWindow });

  const tellRestoreFailed = async () => {
    const open = await requests.showMainWindow();
    sendToWindowWhenReady(open, "lifecycle:error", t("error.restoreIncomplete"));
  };
  const restoreWhenBackgrounded = backgroundRestoration({
    windows,
    life,
    restoreAll,
    restoreFailed: tellRestoreFailed,
  });

  const applyLanguage = () => {
    setLanguage(preferences.current.language, application.preferredLanguages);
    buildMenu({
      shell,
      windows,
      showMainWindow: () => requests.showMainWindow(),
      createWindow,
      inDevelopment: !application.packaged && environment.rendererUrl !== undefined,
    });
  };
  const applyAppearance = followAppearance({
    shell,
    windows,
    chosen: () => preferences.current.appearance,
  });

  inBackground(requests.open(addressIn(options.args)));
  application.onSecondInstance((args) => {
    // The new start then waits for our end, and takes our place.
    if (life.quitting) return false;
    inBackground(requests.open(addressIn(args)));
    return true;
  });
  application.onAddressOpened((address) => inBackground(requests.open(address)));
  application.onActivated(() => inBackground(requests.showMainWindow()));
  application.onAllWindowsClosed(() => {
    if (process.platform === "darwin") restoreWhenBackgrounded();
    else application.quit();
  });

  life.onQuitBegun(() => stateStore.flush());

  const pageReady = (open: OpenWindow, file: string | undefined) => {
    open.inbox.pageReady();
    if (!life.quitting) maker.pageReady(open, file);
  };
  return {
    windows,
    maker,
    requests,
    tellRestoreFailed,
    applyLanguage,
    applyAppearance,
    operations: [
      windowOperations({
        system: shell.system,
        canvas,
        cardFolder: join(shellDataFolder, "contact-cards"),
        calendarHost: cloudServiceOf(environment)?.calendarHost,
        // From the next start on it opens in the program.
        webPageOpened: () => inBackground(wantWebPages(shell)),
        pageReady,
      }),
      chatWindowOperations({
        shell,
        windows,
        hasActiveSession,
        titleOf: options.titleOf,
      }),
    ],
  };
}

export type Desktop = ReturnType<typeof openDesktop>;

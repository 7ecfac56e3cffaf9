import { readFileSync } from "node:fs";
import { ShellApplication, type ApplicationFacts } from "./application.ts";
import { BrowserKeeper } from "./browser/browser-keeper.ts";
import { findBrowser } from "./browser/find-browser.ts";
import type { TestHost } from "./browser/test-hosts.ts";
import { createClipboard } from "./clipboard.ts";
import type { DesktopShell, Rectangle } from "./desktop-shell.ts";
import { createImages } from "./images.ts";
import type { LayerWords } from "./in-page/overlay/labels.ts";
import type { CoveredArea } from "./in-page/host/messages.ts";
import { LayerLine } from "./layer-line.ts";
import { ShellNotifications } from "./notifications.ts";
import { createDialogs } from "./overlay/dialogs.ts";
import { createMenus } from "./overlay/menus.ts";
import { createRoleActions } from "./overlay/role-actions.ts";
import { ShellPageCalls } from "./page-calls.ts";
import type { CreateHostWindow } from "./page-layer.ts";
import { PageFiles, pageOrigin } from "./page/page-files.ts";
import { isolatedScript, pageWorldScript } from "./page/page-scripts.ts";
import { PageServer } from "./page/page-server.ts";
import { createScriptRunner } from "./script-runner.ts";
import { createNetwork } from "./system/network.ts";
import { createSystemServices, openInBrowser } from "./system/system-services.ts";
import { ShellTheme } from "./theme.ts";
import { findUserFolders } from "./system/user-folders.ts";
import { ShellViews } from "./web/shell-views.ts";
import { pageOf, shownWindowOf } from "./windows/shown.ts";
import { ShellWindows } from "./windows/windows.ts";

export interface ShellOptions extends ApplicationFacts {
  /** The browser that shows the windows; else the first that is installed. */
  browser?: string | undefined;
  /** A PNG file that windows and notifications carry. */
  icon?: string;
  /** A file with the words of English, as the browser reads them: without it no typing errors are underlined. */
  dictionary?: string;
  /** Folders with pages, by the names that they have in page addresses. */
  pageFolders: Readonly<Record<string, string>>;
  /** What the program's pages may load and reach, as a content policy. Those that bring one of their own keep that. */
  pagePolicy?: string;
  /** Addresses that frames with a name ask a window for, in place of going there. */
  frameExits?: RegExp;
  /** For a program under test alone. */
  testHosts?: readonly TestHost[];
  /** Builds what pages see of the program: the body of a function of a `PageTransport`. */
  bridgeScript: string;
  /** The address of a development server whose pages count as the program's own. */
  developmentOrigin?: string | undefined;
  /** Whether windows shall be able to hold pages of the web (`views`). They take longer to open. */
  webPages?: boolean;
  /** The texts of menus and dialogs, in the language of the moment. */
  words: () => LayerWords;
  /** Ends the process when the program has quit. */
  exit?: (code: number) => void;
}

/** Where a small window stands in the middle of the first display. */
function centre({ width, height }: Pick<Rectangle, "width" | "height">, area?: Rectangle) {
  if (!area) return { width, height };
  const x = Math.round(area.x + Math.max(0, area.width - width) / 2);
  const y = Math.round(area.y + Math.max(0, area.height - height) / 2);
  return { x, y, width, height };
}

/** The desktop shell that shows its windows in an installed browser of the Chromium family. */
export function createChromiumShell(options: ShellOptions): DesktopShell {
  const { name, words } = options;
  const developmentOrigin = options.developmentOrigin && new URL(options.developmentOrigin).origin;
  const origins = developmentOrigin ? [pageOrigin, developmentOrigin] : [pageOrigin];
  const icon = options.icon ? readFileSync(options.icon) : undefined;
  const files = new PageFiles(options.pageFolders);
  const server = new PageServer({
    files,
    name,
    icon,
    developmentOrigin,
    policy: options.pagePolicy,
    onBlockingCall: (frameId, call) => windows.answerBlockingCall(frameId, call),
  });
  const calls = new ShellPageCalls();
  const layer = new LayerLine(pageOf);
  /** Where pages shall name another browser than the one that shows them. */
  let userAgent: string | undefined;

  let wantsWeb = options.webPages ?? false;

  const browserFile = () => options.browser ?? findBrowser();
  const keeper = new BrowserKeeper(
    (profileFolder) => ({
      file: browserFile(),
      profileFolder,
      name,
      languages: application.preferredLanguages,
      dictionary: options.dictionary,
      icon,
      server,
      web: views,
      wantsWeb,
      testHosts: options.testHosts,
      openOutside:
        process.platform === "darwin"
          ? (address) => void openInBrowser(browserFile(), address).catch(() => {})
          : undefined,
      onCompanion: (event) => {
        windows.hear(event);
        theme.hear(event);
        notifications.hear(event);
      },
    }),
    {
      quitByUser: () => {
        application.quit();
        windows.closeAll();
      },
      crashed: () => {
        views.use(undefined);
        windows.detachAll();
      },
      restarted: () => void windows.reopen(),
      lost: (reason) => {
        windows.closeAll();
        application.browserLost(reason);
      },
    },
  );
  const views = new ShellViews({
    hostOf: (window) => shownWindowOf(window)?.host,
    anyWindow: () => windows.all().find((window) => shownWindowOf(window)?.host),
    useKeys: (window, press) => menus.useKeys(window, press),
    words: () => {
      const { labels, ...language } = words();
      const { ok, cancel, close } = labels;
      return { ...language, ok, cancel, close };
    },
    downloadsFolder: findUserFolders().downloads,
  });
  const companion = async () => (await keeper.get()).companion;

  const windows = new ShellWindows({
    browser: () => keeper.get(),
    server,
    files,
    calls,
    layer,
    userAgent: () => (userAgent === keeper.userAgent ? undefined : userAgent),
    isDark: () => theme.dark,
    useKeys: (window, press) => menus.useKeys(window, press),
    scripts: (pageArguments) => ({
      isolated: isolatedScript(origins, options.frameExits?.source),
      own: pageWorldScript(
        {
          arguments: pageArguments,
          platform: process.platform,
          origins,
        },
        options.bridgeScript,
      ),
    }),
  });
  const theme = new ShellTheme({ show: () => windows.showTheme() });
  const notifications = new ShellNotifications(companion);

  const createHostWindow: CreateHostWindow = ({ title, width, height }) =>
    windows.create({ title, bounds: centre({ width, height }, windows.workAreas()[0]) }, true);
  const dialogs = createDialogs(layer, { words, createHostWindow });

  const application = new ShellApplication({
    facts: options,
    engineVersion: () => keeper.version,
    userAgent: { get: () => userAgent ?? keeper.userAgent, set: (text) => (userAgent = text) },
    start: (profileFolder) => keeper.start(profileFolder),
    stop: () => keeper.stop(),
    showAbout: (about) => void dialogs.showAbout(windows.focused(), about),
    exit: options.exit ?? ((code) => process.exit(code)),
  });
  windows.onAllClosed(() => application.allWindowsClosed());

  const roles = createRoleActions({
    windows,
    edit: async (window, command) => pageOf(window)?.edit(command),
    sendToPage: async (window, method, parameters) =>
      pageOf(window)?.session.send(method, parameters),
    sendToBrowser: async (method, parameters) =>
      (await keeper.get()).session.send(method, parameters),
    quit: application.quit,
    showAbout: (window) => void dialogs.showAbout(window, { name, version: options.version }),
  });

  layer.onMessage((window, message) => {
    if (message.type === "menu-closed") pageOf(window)?.menuClosed();
    if (message.type === "covered") {
      shownWindowOf(window)?.host?.cover(message.areas as CoveredArea[]);
    }
  });
  const menus = createMenus(layer, { words, roles, windows: () => windows.all() });

  return {
    application,
    windows,
    calls,
    menus,
    dialogs,
    clipboard: createClipboard(companion),
    images: createImages(companion),
    theme,
    notifications,
    system: createSystemServices(companion, browserFile),
    network: createNetwork(),
    scripts: createScriptRunner(),
    get views() {
      return views.available ? views : undefined;
    },
    async prepareViews() {
      wantsWeb = true;
      (await keeper.get()).prepareHost();
    },
    addPages: (pages, folder) => files.add(pages, folder),
  };
}

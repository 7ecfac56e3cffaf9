import type { EventArguments, EventChannel } from "@zundra/protocol/page-api/types";
import { textStart } from "@zundra/protocol/values";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import type { WebMenuRequest } from "@zundra/shell/views";
import { steadyClock } from "@zundra/system/clock";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { join } from "node:path";
import { BrowserAccounts } from "../browser/browser-accounts.ts";
import type { BrowserTab } from "../browser/browser-tab.ts";
import { BrowserZooms } from "../browser/browser-zooms.ts";
import { PageDress } from "../browser/page-dress.ts";
import { pageMenu } from "../browser/page-menu.ts";
import { WebBrowserShield } from "../browser/shield.ts";
import { WebBrowser } from "../browser/web-browser.ts";
import { inBackground } from "../in-background.ts";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import { browserExtensionOperations } from "../page-api/browser-extension.ts";
import { browserOperations } from "../page-api/browser-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { t } from "../texts.ts";
import { hasWantedWebPages, wantWebPages } from "../windows/web-pages.ts";
import { type AgentPagesStart, openAgentPages } from "./agent-pages.ts";
import type { EndsOfWork } from "./ends-of-work.ts";

/** How much of an address is shown in a question about it. */
const mostOfAddress = 300;
const loadTimeoutMs = 20_000;
const idleTtlMs = 5 * 60 * 1000;

export interface BrowserStart {
  shell: DesktopShell;
  home: string;
  life: ProgramLife;
  windows: OpenWindows;
  preferences: Pick<PreferenceStore, "current">;
  ends: EndsOfWork;
  account: () => string | undefined;
  workbench: AgentPagesStart["workbench"];
  bridge: AgentPagesStart["bridge"];
  onProblem: (error: unknown) => void;
}

/** Makes what shows pages of the web beside the chats. It costs nothing until the first one opens. */
export function openBrowser(options: BrowserStart) {
  const { shell, home, life, windows, preferences, account, onProblem } = options;
  const { theme, menus, dialogs, application, system } = shell;
  const path = join(home, "browser-zoom.json");
  const zooms = readOrBeginAnew(path, onProblem, () => new BrowserZooms(home));
  const shield = new WebBrowserShield({ folder: home, fetch: (...request) => fetch(...request) });

  const mayReadClipboard = async ({ window }: OpenWindow, origin: string) => {
    const answer = await dialogs.showMessage(window, {
      type: "question",
      title: "Zundra",
      message: t("browser.clipboardRequest"),
      detail: origin,
      buttons: [t("common.cancel"), t("request.allowOnce")],
      defaultButton: 0,
      cancelButton: 0,
    });
    return answer === 1;
  };
  const mayLeave = async ({ window }: OpenWindow, url: string) => {
    const start = textStart(url, mostOfAddress);
    const address = start === url ? url : `${start}…`;
    const answer = await dialogs.showMessage(window, {
      type: "question",
      title: "Zundra",
      message: t("local.canvas.leaveTo", { address }),
      buttons: [t("common.cancel"), t("request.openSite")],
      defaultButton: 0,
      cancelButton: 0,
    });
    return answer === 1;
  };
  const tell = <Channel extends EventChannel>(
    owner: OpenWindow,
    channel: Channel,
    ...payload: EventArguments<Channel>
  ) => windows.send([owner], channel, ...payload);
  const openMenu = (tab: BrowserTab, request: WebMenuRequest) => {
    const { owner } = tab;
    const items = pageMenu({
      tab,
      request,
      shell,
      tell: (channel, ...payload) => tell(owner, channel, ...payload),
    });
    inBackground(menus.popUp(owner.window, items, tab.inWindow(request)));
  };

  const browser = new WebBrowser({
    views: () => shell.views,
    background: () => (theme.dark ? "#2b2d31" : "#ffffff"),
    clock: steadyClock,
    dress: new PageDress(shield),
    zooms,
    loadTimeoutMs,
    idleTtlMs,
    tell,
    onAccountPage: (page) => void accounts.observe(page),
    onContextMenu: openMenu,
    openMail: (address) => inBackground(system.openAddress(address)),
    mayReadClipboard,
    mayLeave,
  });
  const accounts = new BrowserAccounts({
    session: () => browser.session,
    pages: () => browser.pages,
    closePage: (page) => browser.closePage(page),
    async createProbe() {
      const open = windows.main ?? windows.all[0];
      if (!open) throw new Error("There is no window.");
      return browser.createProbe(open.window);
    },
  });
  const { agents, cloud, tools, service } = openAgentPages({
    ...options,
    browser,
    isThere: () => shell.views !== undefined,
    prepare: hasWantedWebPages() ? undefined : () => wantWebPages(shell),
  });
  // Pages of one account are not for the next.
  const closePages = () => agents.closeAll();
  options.ends.add({ account: closePages, signOut: closePages });
  const followPreferences = () => {
    const { browserShield, browserShieldExemptHosts, browserShieldYoutubeStrict } =
      preferences.current;
    browser.setShieldConfig({
      enabled: browserShield,
      exemptHosts: browserShieldExemptHosts,
      youtubeStrict: browserShieldYoutubeStrict,
    });
  };
  followPreferences();
  theme.onChanged(() => browser.syncTheme());
  life.onQuitBegun(() => zooms.flush());

  return {
    browser,
    followPreferences,
    /** With which agents use pages. */
    tools,
    /** For agents of chats that live in the cloud. */
    cloud,
    chatDeleted: (chatId: string) => agents.closeChat(chatId),
    operations: [
      browserOperations({ browser, agents, account, accounts, application, system }),
      browserExtensionOperations({ application, dialogs, system }),
    ],
    services: [
      service,
      { stop: () => accounts.stop(), resume: () => accounts.resume() },
      { stop: () => browser.stop() },
    ],
  };
}

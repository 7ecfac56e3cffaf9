import type { Application, SystemServices } from "@zundra/shell/desktop-shell";
import { webAddress } from "../browser/browser-address.ts";
import type { BrowserUse } from "../browser/agents/browser-use.ts";
import type { BrowserAccounts } from "../browser/browser-accounts.ts";
import type { WebBrowser } from "../browser/web-browser.ts";
import type { OpenWindow } from "../open-windows.ts";
import type { Handlers } from "./handlers.ts";

export interface BrowserOperationsOptions {
  browser: WebBrowser;
  agents: BrowserUse;
  account: () => string | undefined;
  accounts: BrowserAccounts;
  application: Pick<Application, "downloadsFolder">;
  system: Pick<SystemServices, "openAddress" | "openPath">;
}

type Answers = Handlers<
  | "browser:open"
  | "browser:open-made"
  | "browser:layout"
  | "browser:command"
  | "browser:snapshot"
  | "browser:close"
  | "browser:sites"
  | "browser:accounts"
  | "browser:sign-out-account"
  | "browser:clear-site"
  | "browser:handover-reveal"
  | "browser:handover-answer"
>;

/** Pages of the web beside the chat, each for the window that shows it. */
export function browserOperations(options: BrowserOperationsOptions): Answers {
  const { browser, agents, account, accounts, application, system } = options;
  return {
    "browser:open": ({ window }, id, address) => browser.open(window, id, address),
    "browser:open-made": ({ window }, id, page) => browser.openMade(window, id, page),
    "browser:layout": ({ window }, id, bounds, visible, covered) =>
      browser.layout(window, id, bounds ?? undefined, visible, covered),
    async "browser:command"({ window }, id, action, argument) {
      if (action === "external") {
        const address = webAddress((await browser.find(window, id))?.view.address);
        if (address) await system.openAddress(address);
      } else if (action === "downloads") {
        const folder = await agents.downloadsOf(window, id);
        const problem = await system.openPath(folder ?? application.downloadsFolder);
        if (problem) throw new Error(problem);
      } else if (action === "takeover") {
        agents.takeControl(window, id);
      } else {
        await browser.command(window, id, action, argument);
      }
    },
    "browser:snapshot": ({ window }, id) => browser.snapshot(window, id),
    "browser:close": ({ window }, id) => browser.close(window, id),
    async "browser:sites"() {
      const cookies = await browser.session.cookies();
      const domains = new Set(cookies.map(({ domain }) => domain.replace(/^\./, "")));
      return [...domains].toSorted().map((domain) => ({ domain }));
    },
    "browser:accounts": () => accounts.list(),
    "browser:sign-out-account": (_page, platformId) => accounts.signOut(platformId),
    "browser:clear-site": (_page, domain) => accounts.clearSite(domain ?? undefined),
    "browser:handover-reveal"({ window }, chatId, id) {
      checkChat(window, chatId);
      return agents.handovers.reveal(window, chatId, id, account() ?? "");
    },
    "browser:handover-answer"({ window }, chatId, id, decision) {
      checkChat(window, chatId);
      return agents.handovers.resolve(chatId, id, decision, account() ?? "");
    },
  };
}

function checkChat({ chatId }: OpenWindow, asked: string): void {
  if (chatId !== asked) throw new Error("Browser handover owner mismatch.");
}

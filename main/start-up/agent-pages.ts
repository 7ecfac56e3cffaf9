import type { BrowserHandover } from "@zundra/protocol/records/browser";
import { steadyClock } from "@zundra/system/clock";
import { browserTools, browserToolSchemas } from "../browser/agents/browser-tools.ts";
import type { BrowserToolName } from "../browser/agents/browser-tools.ts";
import { BrowserUse } from "../browser/agents/browser-use.ts";
import { CloudBrowserHost } from "../browser/agents/cloud-browser-host.ts";
import { fileToUpload } from "../browser/agents/upload-rules.ts";
import type { WebBrowser } from "../browser/web-browser.ts";
import type { LocalBridge } from "../bridge/local-bridge.ts";
import { bringForward, type OpenWindows, sendToWindowWhenReady } from "../open-windows.ts";
import type { ToolServiceOptions } from "../workbench/tools/service/service-options.ts";
import type { Workbench } from "../workbench/workbench.ts";

export interface AgentPagesStart {
  home: string;
  windows: OpenWindows;
  browser: WebBrowser;
  /** Windows can hold pages of the web. */
  isThere: () => boolean;
  /** Has them do so from the next start on; missing where that was tried. */
  prepare?: (() => Promise<void>) | undefined;
  account: () => string | undefined;
  workbench: () => Pick<Workbench, "store" | "requests">;
  bridge: () => LocalBridge | undefined;
}

/** Lets agents work in pages of the web, and brings what they need of the user to the right window. */
export function openAgentPages(options: AgentPagesStart) {
  const { home, windows, browser, isThere, prepare, account, workbench, bridge } = options;
  const withDevice = (notice: BrowserHandover) => {
    const deviceId = bridge()?.deviceId;
    return deviceId ? { ...notice, deviceId } : notice;
  };
  const tell = (notice: BrowserHandover) => {
    windows.broadcast("browser:handover", withDevice(notice));
    const line = bridge();
    if (line && cloud.owns(line.uid, notice.chatId, notice.turnId)) {
      line.publishHandover("browser", notice);
    }
  };
  // A page that was loaded anew has forgotten what it was asked, and which tabs it has.
  windows.onChatShown((open, chatId) => {
    for (const { owner, state } of agents.tabsOf(chatId)) {
      if (owner === open) sendToWindowWhenReady(open, "browser:state", state);
    }
    for (const notice of agents.handovers.waitingIn(chatId)) {
      sendToWindowWhenReady(open, "browser:handover", withDevice(notice));
    }
  });

  const agents = new BrowserUse({
    browser,
    clock: steadyClock,
    ownerForChat: (chatId) => windows.forChat(chatId),
    bringForward({ tab: { id, owner, address } }) {
      bringForward(owner);
      windows.send([owner], "browser:reveal", { id, url: address });
    },
    handover: tell,
    hold(chatId) {
      const { store, requests } = workbench();
      return store.summary(chatId) ? requests.hold(store.get(chatId)) : () => {};
    },
  });
  const cloud = new CloudBrowserHost(home, agents);

  const tools: NonNullable<ToolServiceOptions["browser"]> = {
    get tools() {
      return isThere() || prepare ? browserTools : [];
    },
    async call({ chatId, turnId, validateReference }, name, args, signal) {
      if (!isThere()) {
        await prepare?.();
        throw new Error(
          "Web pages open beside the chats only after Zundra has been started anew. Ask the user to do so if the page needs a browser; other pages you can read with your other tools.",
        );
      }
      const { store } = workbench();
      const chat = store.summary(chatId) && store.get(chatId);
      const workspace = chat?.cwd ?? bridge()?.mounts.folderOf(chatId);
      if (!workspace) throw new Error("Choose an authorized local project first.");
      if (!Object.hasOwn(browserToolSchemas, name)) throw new Error(`There is no tool ${name}.`);
      const validateFile = (path: string) => {
        if (!validateReference) throw new Error("No authorized file scope for this turn.");
        return fileToUpload(validateReference(path), workspace, { chat, turnId });
      };
      const scope = { chatId, turnId, workspace, accountId: account() ?? "", validateFile };
      return agents.callAndWait(scope, name as BrowserToolName, args, signal);
    },
    end: ({ chatId, turnId }) => agents.endTurn(chatId, turnId),
  };

  return {
    agents,
    cloud,
    tools,
    service: {
      async stop() {
        await cloud.stop();
        agents.stop();
      },
    },
  };
}

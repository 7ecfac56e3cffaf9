import type { PageApi } from "@zundra/protocol/page-api/types";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { CloudEvent } from "./cloud-events.ts";

/** What happens outside the page, whether it works on the main process or on the cloud. */
export type WorkspaceEvent = WorkbenchEvent | CloudEvent;

type Members<Group> = Group extends (...args: never[]) => unknown ? Group : Partial<Group>;

/** How the extension in the user's own browser fares. */
export interface BridgeStatus {
  installed: boolean;
  paired: boolean;
  /** Agents may use the browser. */
  enabled: boolean;
  connected: boolean;
  version?: string;
  /** Those in which agents work. */
  tabs: readonly { tabId: number; title: string; url: string }[];
}

/** The extension that lets agents into the user's own browser. */
export interface BrowserExtensionApi {
  downloadUrl: string;
  /** What is known without asking. */
  peekStatus: () => BridgeStatus | undefined;
  status: () => Promise<BridgeStatus>;
  pair: () => Promise<BridgeStatus>;
  disconnect: () => Promise<BridgeStatus>;
  setEnabled: (enabled: boolean) => Promise<BridgeStatus>;
  openSite: (address: string) => Promise<unknown>;
  focusTab: (tabId: number) => Promise<unknown>;
  stopTab: (tabId: number) => Promise<unknown>;
  onChange: (listener: (status: BridgeStatus) => void) => () => void;
}

/** What only the client of a cloud workspace adds. */
interface CloudMembers {
  readonly browserExtension?: BrowserExtensionApi;
  /** Keeps the page's settings with the account. */
  readonly workspaceStorage?: Pick<Storage, "getItem" | "setItem">;
  /** The account's workspace as it was last time, for a first paint without the network. */
  readonly cachedWorkspace?: (chatId?: string) => Promise<unknown>;
  /** Ends the connections that the client holds. */
  readonly dispose?: () => void;
}

/**
 * What the pages work against: the main process itself, or the client of a cloud workspace in front
 * of it. Any member may be missing; whoever calls one looks first.
 */
export type WorkspaceApi = {
  readonly [Name in keyof PageApi]?: Members<PageApi[Name]>;
} & CloudMembers;

import type { PageApi } from "@zundra/protocol/page-api/types";

type Members<Group> = Group extends (...args: never[]) => unknown ? Group : Partial<Group>;

/** What only the client of a cloud workspace adds. */
interface CloudMembers {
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

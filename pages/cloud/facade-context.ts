import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { SessionDocument } from "@zundra/protocol/session";
import type { WorkspaceApi, WorkspaceEvent } from "../workspace/store/workspace-api.ts";
import type { CachedStart } from "./cache/workspace-cache.ts";
import type { WorkspaceSessionClient } from "./session/session-client.ts";
import type { WorkspaceConfiguration } from "./settings/workspace-configuration.ts";

/**
 * A signed-in account, from its sign-in until somebody else signs in, nobody is, or the page ends.
 * Whatever waited asks `isCurrent` before it shows, keeps or changes anything.
 */
export interface CloudAccount {
  readonly uid: string;
  readonly client: WorkspaceSessionClient;
  /** What this computer kept of the workspace, read when the account signed in. */
  readonly start: Promise<CachedStart>;
  readonly isCurrent: () => boolean;
  /** Fails with "Workspace identity changed" once the account has left. */
  readonly ensureCurrent: () => void;
  /** Is called when the account leaves; the last one first. */
  readonly onEnd: (end: () => void) => void;
}

/** The settings, projects and devices of the account, as one record of the service. */
export interface ConfigurationDoor {
  /** What is kept here, while a newer one is on its way; with `force` the service's newest. */
  read(force?: boolean): Promise<WorkspaceConfiguration>;
  /** Changes what is kept here until the service's newest has come. */
  change(change: (kept: WorkspaceConfiguration) => WorkspaceConfiguration): Promise<void>;
  /** What was read so far is outdated, and so is what is being read. */
  invalidate(): void;
  /** Reads the newest and tells the page; `soon` lets several reasons come together. */
  refresh(when: "now" | "soon"): void;
}

/** What a group of the facade gets. */
export interface FacadeContext {
  /** Where the parts of the cloud answer. */
  readonly service: CloudServiceAddresses;
  /** The main process. Any member may be missing. */
  readonly host: WorkspaceApi;
  readonly deviceId: string;
  /** Where "online", "offline", "focus" and "pagehide" are heard. */
  readonly events: EventTarget;

  /** Fails with a sentence for the user while nobody is signed in. */
  readonly account: () => CloudAccount;
  readonly signedIn: () => CloudAccount | undefined;
  /** Calls `begin` for each account that signs in; what belongs to it ends with `onEnd`. */
  readonly onAccount: (begin: (account: CloudAccount) => void) => void;
  /** The sign-out waits for this work for a moment. */
  readonly beforeSignOut: (work: () => Promise<void>) => void;
  /** Has the work done before the user goes to a page of somebody else's, from which this one may not come back. */
  readonly beforeLeaving: (work: () => Promise<unknown>) => void;
  /** Ends when that work has, well or not. */
  readonly prepareToLeave: () => Promise<void>;
  /** Is called once, when the page ends. */
  readonly onDispose: (end: () => void) => void;

  /** Asks the service for the account that is signed in now. The answer is as it came. */
  readonly request: WorkspaceSessionClient["request"];
  readonly configuration: ConfigurationDoor;

  /** Tells the page. */
  readonly emit: (event: WorkspaceEvent) => void;
  readonly synced: (source: string) => void;
  readonly unavailable: (source: string, message: string) => void;

  /** The chat as pages know chats. */
  readonly present: (document: SessionDocument) => Promise<ChatRecord>;
  /** Is called when a chat that was at work has come to rest. */
  readonly onChatAtRest: (listener: (document: SessionDocument) => void) => void;
}

/**
 * Makes some groups of the page's `api`. A new one is a file in the folder of its subject and a line
 * in `facade.ts`.
 */
export type FacadeGroups = (context: FacadeContext) => Partial<WorkspaceApi>;

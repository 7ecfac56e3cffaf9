import type { PageApi } from "@zundra/protocol/page-api/types";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { BillingCatalog, CloudStorageStatus } from "@zundra/protocol/records/billing";
import type { BrowserHandover, HandoverDecision } from "@zundra/protocol/records/browser";
import type { ComputerHandover } from "@zundra/protocol/records/computer";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { ChatListRow, ChatRecord } from "@zundra/protocol/records/chat";
import type { DraftEntry } from "@zundra/protocol/records/drafts";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { SettingsSnapshot } from "@zundra/protocol/records/preferences";
import type { GoogleAccountState } from "@zundra/protocol/records/google-account";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { UsageSummary, UsageSummaryOptions } from "@zundra/protocol/records/usage";
import type { DevicePresence } from "@zundra/protocol/session";
import type { DeviceRow } from "../facts/devices/device-rows.ts";
import type { PersonalBotsApi } from "./assistants/personal-bots-api.ts";
import type { CloudEvent } from "./cloud/cloud-events.ts";
import type { CloudProjects } from "./projects/cloud-projects.ts";
import type { ShareRuntime } from "./share-runtime.ts";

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
  revealHandover: (chatId: string, id: string) => Promise<boolean>;
  onChange: (listener: (status: BridgeStatus) => void) => () => void;
}

/** What a new chat of the cloud begins with, besides what any chat does. */
export interface CloudChatOptions extends ChatOptions {
  workspaceId?: string;
  targetDeviceId?: string;
  /** The service hears of the chat with its first message. */
  deferUntilSend?: boolean;
}

/** For a device that is away. */
export interface WakeOptions {
  deviceId?: string;
  requiredCapability?: string;
  sourceTurnId?: string;
  selection?: object;
}

/** What chats of the cloud can do besides, or otherwise. */
interface CloudChats {
  create: (options: CloudChatOptions) => Promise<ChatRecord>;
  /** "queued": it waits on this device until the service can be reached. */
  submissionStatus: (
    chatId: string,
    clientMessageId: string,
  ) => Promise<"queued" | "accepted" | "absent">;
  onEvent: (listener: (event: WorkspaceEvent) => void) => () => void;
  /** From then on `list` has what was done on other devices until now. */
  catchUp: () => Promise<void>;
  /** The chat as the service has it now, without opening it. */
  inspect: (chatId: string) => Promise<{ chat: ChatRecord; requests: PendingRequest[] }>;
  /** Messages that waited for the service, and that it doesn't take. */
  refused: () => Promise<{ chatId: string; clientMessageId: string; isChatGone: boolean }[]>;
  /**
   * Takes a message out that was refused, once `keep` has put it elsewhere: the page may end at any time. It isn't
   * called if another window has the message already.
   */
  withdraw: (
    chatId: string,
    clientMessageId: string,
    keep: (message: { text: string; attachments: readonly ChatAttachment[] }) => Promise<void>,
  ) => Promise<unknown>;
  /** The user picks a folder that the chat may read. */
  attachFolder: (chatId: string) => Promise<ChatAttachment[]>;
  /** The user is about to write. */
  prewarm: (chatId: string) => void;
  /** Goes on with another device's copy of the project. */
  switchReplica: (chatId: string, workspaceId: string, deviceId: string) => Promise<unknown>;
  saveAsProject: (chatId: string, name: string) => Promise<ProjectRecord>;
  queueForWake: (
    chatId: string,
    text: string,
    attachments: readonly ChatAttachment[],
    requiresBrowser?: boolean,
    options?: WakeOptions,
  ) => Promise<unknown>;
  cancelWake: (chatId: string, entryId: string) => Promise<unknown>;
  wakeQueue: (chatId: string) => Promise<unknown>;
  reorderWake: (chatId: string, order: readonly string[]) => Promise<unknown>;
  workspaceConflict: (chatId: string) => Promise<unknown>;
  resolveWorkspaceConflict: (chatId: string, resolution: object) => Promise<unknown>;
}

/** A draft that was changed on another device; null once it is done with. */
export interface DraftNews {
  key: string;
  entry: DraftEntry | null;
}

interface CloudDrafts {
  /** Never tells of the draft that is being written. Ends with the returned function. */
  onChange: (listener: (news: readonly DraftNews[]) => void) => () => void;
}

/** This page, as one of the account's devices. */
interface CloudDeviceApi {
  readonly deviceId: string;
  /** Tells where somebody is at work. */
  readonly presence: (presence: DevicePresence) => void;
  /** What this device has to undo when the account leaves it. A later one takes its place. */
  readonly beforeSignOut?: (hook: () => Promise<unknown>) => void;
  /** What the device needs to be called while no page is open. */
  readonly pushConfig?: () => Promise<unknown>;
  readonly register?: (registration: { uid: string; deviceId: string }) => Promise<void>;
  readonly remove?: () => Promise<void>;
}

/** Talking with the cloud instead of writing. */
interface LiveVoiceApi {
  readonly status: () => Promise<unknown>;
  readonly ticket: (chatId?: string) => Promise<unknown>;
}

/** A computer, phone or browser that belongs to the account. */
export interface AccountDevice extends DeviceRow {
  readonly capabilities?: readonly string[];
}

interface AccountDevices {
  /** `force`: as the service has them now. */
  readonly list: (force?: boolean) => Promise<readonly AccountDevice[]>;
  readonly remove: (deviceId: string) => Promise<void>;
}

/** Steps that agents have left to the user, on whichever device. */
interface HandoversApi<Handover> {
  readonly list: (chatId: string) => Promise<{ readonly items: readonly Handover[] }>;
  readonly answer: (
    chatId: string,
    id: string,
    decision: HandoverDecision,
  ) => Promise<{ readonly accepted: boolean }>;
}

/** With a cloud workspace, one device of the account pays with its Google subscription for all. */
interface SubscriptionPairing {
  /** Whether this computer can be that device. */
  readonly nativeDevice: boolean;
  /** Without a subscription here: gives the code to be entered where there is one. */
  readonly connect: () => Promise<
    Awaited<ReturnType<PageApi["googleAccount"]["connect"]>> & { pairCode?: string }
  >;
  /** From now on this computer is the one. */
  readonly useThisDevice: () => Promise<GoogleAccountState>;
  /** The same, with a code that another device shows. */
  readonly pairDevice: (code: string) => Promise<GoogleAccountState>;
}

/** Plans and credits. Paying happens in the browser. */
interface BillingApi {
  readonly catalog: () => Promise<BillingCatalog>;
  readonly checkout: (sku: string) => Promise<void>;
  /** Opens the page on which to change what was bought. */
  readonly portal: () => Promise<void>;
}

interface CloudStorageApi {
  readonly status: () => Promise<CloudStorageStatus>;
  readonly catalog: () => Promise<unknown>;
  readonly checkout: (plan: string) => Promise<void>;
}

interface WorkspacePreviewApi {
  /** Gives a page that a chat's program serves on that port an address, wherever the chat works. */
  readonly open: (chatId: string, port: number, path: string) => Promise<{ url: string }>;
}

/** An account's workspace as it was last time. */
export interface KeptWorkspace {
  /** The one that was open. */
  readonly chat: ChatRecord;
  readonly requests: readonly PendingRequest[];
  readonly chats: readonly ChatListRow[];
  readonly projects: readonly ProjectRecord[];
  readonly settings: SettingsSnapshot;
  readonly hasKey: boolean;
  readonly personalBots?: readonly PersonalBot[];
}

interface SharesApi {
  /** The link ends at once, for everybody. */
  readonly revoke: (shareId: string) => Promise<unknown>;
  /** Goes on with a shared chat in one of the user's own; the ticket opens one with a password. */
  readonly fork: (shareId: string, ticket: string) => Promise<{ readonly chatId: string }>;
}

/** What only the client of a cloud workspace adds. */
interface CloudMembers {
  readonly chats?: Partial<Omit<PageApi["chats"], keyof CloudChats> & CloudChats>;
  readonly drafts?: Partial<PageApi["drafts"] & CloudDrafts>;
  readonly projects?: Partial<Omit<PageApi["projects"], keyof CloudProjects> & CloudProjects>;
  readonly shares?: Partial<PageApi["shares"] & SharesApi>;
  /** `peek`: what is known without asking. */
  readonly usage?: Partial<
    PageApi["usage"] & { peek: (options: UsageSummaryOptions) => UsageSummary | undefined }
  >;
  readonly googleAccount?: Partial<
    Omit<PageApi["googleAccount"], keyof SubscriptionPairing> & SubscriptionPairing
  >;
  readonly cloudDevices?: CloudDeviceApi;
  readonly liveVoice?: LiveVoiceApi;
  readonly devices?: Partial<AccountDevices>;
  readonly billing?: Partial<BillingApi>;
  readonly cloudStorage?: Partial<CloudStorageApi>;
  readonly workspacePreview?: Partial<WorkspacePreviewApi>;
  /** Of whoever is signed in. */
  readonly personalBots?: Partial<PersonalBotsApi>;
  /** Every call fails once another account is signed in. */
  readonly personalBotsForAccount?: (uid: string) => Partial<PersonalBotsApi>;
  readonly browserExtension?: BrowserExtensionApi;
  readonly browserHandovers?: HandoversApi<BrowserHandover>;
  readonly computerHandovers?: HandoversApi<ComputerHandover>;
  /** Keeps the page's settings with the account. */
  readonly workspaceStorage?: Pick<Storage, "getItem" | "setItem">;
  /** The account's workspace as it was last time, for a first paint without the network. */
  readonly cachedWorkspace?: (chatId?: string) => Promise<KeptWorkspace | undefined>;
  /** Ends the connections that the client holds. */
  readonly dispose?: () => void;
}

/** What a window can have besides, if another program shows it. */
interface HostMembers {
  readonly app?: Members<PageApi["app"]> & {
    /** Hands an address to whatever the system shares with. */
    readonly shareExternal?: (address: string, title: string) => Promise<unknown>;
  };
  readonly shareRuntime?: ShareRuntime;
}

/**
 * What the pages work against: the main process itself, or the client of a cloud workspace in front
 * of it. Any member may be missing; whoever calls one looks first.
 */
export type WorkspaceApi = {
  readonly [
    Name in Exclude<
      keyof PageApi,
      "app" | "chats" | "drafts" | "googleAccount" | "projects" | "shares" | "usage"
    >
  ]?: Members<PageApi[Name]>;
} & CloudMembers &
  HostMembers;

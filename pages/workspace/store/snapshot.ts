import type { MessagePreview } from "@zundra/protocol/previews";
import type { AgentModel, RuntimeSetup, SurfaceStatus } from "@zundra/protocol/records/agents";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatListRow, ChatRecord } from "@zundra/protocol/records/chat";
import type { ChatAgent, ChatModule } from "@zundra/protocol/records/choices";
import type { DraftConfig } from "@zundra/protocol/records/drafts";
import type { IdentityState } from "@zundra/protocol/records/identity";
import type { Preferences, SettingsSnapshot } from "@zundra/protocol/records/preferences";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { ReplyTarget } from "@zundra/protocol/records/turn";
import type { AuthSource } from "../gemini-access.ts";

/** Who uses the page. */
export interface Identity extends Omit<IdentityState, "status"> {
  /** "preview": the page has nobody to ask, and shows itself without an account. */
  status: IdentityState["status"] | "preview";
  /** False where nobody can sign in at all. */
  configured?: boolean;
  /** Accounts are this computer's own, and Google has no part in them. */
  local?: boolean | undefined;
}

interface AccountState {
  identity: Identity;
  coreSetup: Pick<RuntimeSetup, "phase"> & Partial<RuntimeSetup>;
  /** The account's workspace has been loaded, and can be shown. */
  initialized: boolean;
  /** Absent until it is known whether the user has the window in front of them. */
  windowActive?: boolean;
}

/** One line above the workspace. */
export interface Notice {
  message: string;
  error: boolean;
  tone?: string;
  kind?: string;
  /** It goes by itself. */
  autoDismiss?: true;
  /** Opens a place in the settings. */
  action?: { label: string; tab: string; section: string };
}

/** A row of the list of chats. */
export interface ChatRow extends ChatListRow {
  unreadCount?: number;
  lastMessage?: MessagePreview;
}

interface ChatState {
  module: ChatModule;
  /** The id of the chat that is to be shown; null for a new one. */
  selected: string | null;
  /** The chat that is shown, once it has been read. */
  chat: ChatRecord | null;
  chats: readonly ChatRow[];
  projects: readonly ProjectRecord[];
  /** Approvals and questions that wait for the user. */
  requests: readonly PendingRequest[];
  /** How many of the newest turns are drawn. */
  visibleTurns: number;
  /** The turn to bring into view. */
  turnTarget?: object | null;
  /** The request that a notification was about. */
  notificationRequestId?: string | null;
  chatDetailsPanel?: string;
  codeSearchOpen?: boolean;
  exportChatId?: string | null;
  shareChatId?: string | null;
  shareArtifactHint?: string | null;
  composerMenuRequest?: string;
  navigation: {
    entries: readonly { module: ChatModule; chatId: string | null }[];
    cursor: number;
  };
}

/** What the user is writing, and who will answer it. */
interface ComposerState {
  draft: string;
  attachments: readonly ChatAttachment[];
  replyTarget: ReplyTarget | null;
  workflowMode: string | null;
  agent: ChatAgent;
  config: DraftConfig;
  projectId: string | null;
  /** Work for what the composer shows is under way; every commit finds it out anew. */
  busy: boolean;
}

interface SettingsState {
  settings: Partial<Omit<SettingsSnapshot, "preferences" | "models">> & {
    preferences: Partial<Preferences>;
    /** The Gemini models that the user has enabled. */
    models: readonly { id: string }[];
    /** The models of agents that have lists of their own. */
    agentModels?: Readonly<Record<string, readonly AgentModel[]>>;
  };
  hasKey: boolean;
  keyLoading: boolean;
  keyUnreadable: boolean;
  agentAuth: Readonly<Record<string, AuthSource>>;
  agentAuthSources: Readonly<Record<string, readonly AuthSource[]>>;
  surfaces: readonly SurfaceStatus[];
  settingsOpen: boolean;
  settingsTab: string;
  settingsSection: string | null;
}

export interface SidebarState {
  sidebarWidth: number;
  sidebarCollapsed: boolean;
  collapsedProjects: readonly string[];
  pinnedProjects: readonly string[];
  /** "chat:" or "project:" and the id. */
  pinnedOrder: readonly string[];
  pinSort: "manual" | "updated";
  /** How many rows of a group are shown. */
  groupLimits: Readonly<Record<string, number>>;
  search: string;
  searchShown: boolean;
  draftsShown?: boolean;
  archived: boolean;
  pinnedOnly: boolean;
  unreadOnly: boolean;
}

/**
 * All that a page shows, at one moment. A snapshot never changes: the next one takes its place, and
 * keeps what stayed the same.
 */
export interface WorkspaceSnapshot
  extends AccountState, ChatState, ComposerState, SettingsState, SidebarState {
  notice: Notice | null;
}

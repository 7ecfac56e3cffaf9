import type { ExtensionsSnapshot } from "@zundra/protocol/records/extensions";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { AgentModel, RuntimeSetup, SurfaceStatus } from "@zundra/protocol/records/agents";
import type { BrowserHandover } from "@zundra/protocol/records/browser";
import type { ComputerHandover } from "@zundra/protocol/records/computer";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { ChatListRow, ChatRecord } from "@zundra/protocol/records/chat";
import type { ChatAgent, ChatModule } from "@zundra/protocol/records/choices";
import type { DraftConfig } from "@zundra/protocol/records/drafts";
import type { GoalState } from "@zundra/protocol/records/goals";
import type { IdentityState } from "@zundra/protocol/records/identity";
import type { Preferences, SettingsSnapshot } from "@zundra/protocol/records/preferences";
import type { NotificationTarget } from "@zundra/protocol/records/notifications";
import type { PreviewView } from "@zundra/protocol/records/previews";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { QueueState } from "@zundra/protocol/records/queue";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import type { RestorePlan } from "@zundra/protocol/records/restore-plan";
import type { ReplyTarget } from "@zundra/protocol/records/turn";
import type { BillingSource, Effort } from "@zundra/protocol/schemas";
import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import type { CanvasViewMode } from "../facts/artifacts/canvas-items.ts";
import type { AccountDevice } from "./workspace-api.ts";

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
  /** All that the account has; absent where there are none, or none were told yet. */
  devices?: readonly AccountDevice[] | undefined;
  /** What isn't the same here and in the cloud at the moment, and why; each reason once. */
  syncIssues?: readonly string[];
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
export type ChatRow = ChatListRow;

/**
 * A chat with its turns. While it has fewer of them than `turnCount`, these are the newest: it can be
 * shown, but isn't the whole one.
 */
export interface OpenChat extends ChatRecord {
  turnCount?: number;
}

/** A turn to bring into view. */
export interface TurnTarget {
  chatId: string;
  turnId: string;
  kind?: NotificationTarget["kind"];
  itemId?: string;
  focus?: boolean;
  /** In the middle of the view. */
  isCentred?: boolean;
}

interface ChatState {
  module: ChatModule;
  /** The id of the chat that is to be shown; null for a new one. */
  selected: string | null;
  /**
   * The chat that is shown, once something of it is known; for a new one, what its first message makes
   * of it.
   */
  chat: OpenChat | null;
  /** The turns of the chat are on their way, and there are none to show meanwhile. */
  chatLoading: boolean;
  chatLoadFailed: boolean;
  /** The one that was active last comes first. */
  chats: readonly ChatRow[];
  projects: readonly ProjectRecord[];
  /** Approvals and questions that wait for the user. */
  requests: readonly PendingRequest[];
  /** How many of the newest turns are drawn. */
  visibleTurns: number;
  turnTarget?: TurnTarget | null;
  /** Scroll to the end, once for each version. */
  followBottomRequest?: { chatId: string; version: number };
  /** The request that a notification was about. */
  notificationRequestId?: string | null;
  /** What an assistant has prepared, and the user reviews beside its updates. */
  preparedActionId?: string | null;
  chatDetailsPanel?: "context" | "diff" | "artifacts";
  codeSearchOpen?: boolean;
  codeSearchQuery?: string;
  taskPanelOpen?: boolean;
  exportChatId?: string | null;
  shareChatId?: string | null;
  shareArtifactHint?: (Pick<CanvasItem, "kind" | "filePath" | "turnId"> & { name?: string }) | null;
  navigation: {
    entries: readonly { module: ChatModule; chatId: string | null }[];
    cursor: number;
  };

  /** What waits until the chat is free. */
  queueState?: QueueState;
  /** What the chat works towards. */
  activeGoal: GoalState | null;
  goalsByChat: Readonly<Record<string, GoalState | null>>;
  /** What the user has to say before a turn is undone. */
  restoreConflict: RestoreConflict | null;
  /** The step back of which the user has read enough. */
  dismissedStep?: string;
}

export interface RestoreConflict {
  plan: RestorePlan;
  /** "bridge": a folder that this device and the cloud both have. */
  kind: "edit" | "restore" | "regenerate" | "bridge";
  turnId: string;
  /** So many go with the turn. */
  laterMessages?: number;
  workspaceId?: string;
  /** As they came, and as they go back with the user's choice. */
  bridgeFiles?: readonly SyncConflict[];
  /** The message to send afterwards. */
  text?: string;
  attachments?: readonly ChatAttachment[];
}

/** What the next message is for, besides an ordinary turn. */
export type WorkflowMode = "side" | "goal" | "schedule" | "review";

/** What the user is writing, and who will answer it. */
interface ComposerState {
  draft: string;
  attachments: readonly ChatAttachment[];
  replyTarget: ReplyTarget | null;
  workflowMode: WorkflowMode | null;
  agent: ChatAgent;
  /** The settings of the next new chat; an open one has its own. */
  config: DraftConfig;
  projectId: string | null;
  /** The chat that holds the attachments of a new one until its first message. */
  stagedChatId: string | null;
  /** Work for what the composer shows is under way; every commit finds it out anew. */
  busy: boolean;
  /** The composer holds a message that may not have been sent. */
  draftRecovery: boolean;
  /** What isn't saved, of whichever draft. */
  draftSaveErrors: readonly DraftSaveError[];
  /** A message of this chat couldn't be sent, since the device that is to work on it is away. */
  offlineRelay?: { chatId: string; code: string } | null;
  /** The list of saved drafts. */
  draftsShown?: boolean;
  /** A menu of the composer to open, once for each id. */
  composerMenuRequest?: { kind: "model" | "effort" | "permission"; id: number };
}

export interface DraftSaveError {
  /** Of the draft. */
  key: string;
  message: string;
  /** What can't be saved is that the draft is empty now. */
  clearing?: boolean;
}

/** How far an agent's program has come. */
export interface RuntimePreparation {
  /** "preparing", "downloading", "ready", "failed", "cancelled", or a step of the engine's own. */
  phase: string;
  error?: string;
  percent?: number;
  downloadedBytes?: number;
  totalBytes?: number;
}

/** How far the sign-in to an agent's own account has come. */
export interface AccountConnection {
  phase: "checking" | "preparing" | "signing-in" | "connected" | "failed" | "cancelled";
  browserOpened?: boolean;
  error?: string;
}

interface AgentState {
  /** The phase alone, by agent. */
  runtimePreparations: Readonly<Record<string, string>>;
  runtimePreparationDetails: Readonly<Record<string, RuntimePreparation>>;
  accountConnections: Readonly<Record<string, AccountConnection>>;
  /** Steps that agents have left to the user, of all chats. */
  browserHandovers: readonly BrowserHandover[];
  computerHandovers: readonly ComputerHandover[];
}

export interface SideMessage {
  role: "user" | "assistant";
  text: string;
  thought?: string;
  startedAt?: string;
  completedAt?: string;
  error?: string;
}

/** A short exchange beside a chat. */
export interface SideQuestion {
  id: string;
  chatId: string;
  question: string;
  /** The newest answer, as far as it has come. */
  text: string;
  thought: string;
  title?: string;
  messages: readonly SideMessage[];
  running: boolean;
  error?: string;
  agent: ChatAgent;
  model?: string;
  effort?: Effort;
  billingSource?: BillingSource;
}

/** What is open beside the chat. */
export interface CanvasState {
  canvasOpen: boolean;
  /** It stays when the canvas closes, and comes back with it. */
  canvasItem: CanvasItem | null;
  canvasTabs: readonly CanvasItem[];
  canvasViewMode: CanvasViewMode | null;
  canvasSwitcherTab: "artifacts" | "changes" | null;
  canvasChangesScope: "all" | "latest";
  /** The canvas has the whole window. */
  canvasExpanded: boolean;
  drawerWidth: number;
  stageWidth: number;
  /** What the user chose, if anything; "reader" and "stage" tell for which kind of item. */
  userDrawerWidth: number | null;
  userStageWidth: number | null;
  userStageRatio: number | null;
  userStageRefWidth: number | null;
  userStageCustomTier: "reader" | "stage" | null;
  /** Files of the chat, by their path, that changed since the user saw them. */
  artifactUnseen: Readonly<Record<string, true>>;
  /** Folders that were opened: "<chat>:<path>". */
  directoryPaths: Readonly<Record<string, true>>;
  /** Absent until they were listed. */
  projectPreviews?: readonly PreviewView[];
  sideQuestion?: SideQuestion;
  sideQuestions: Readonly<Record<string, SideQuestion>>;
  /** Where the one that is shown stands among those of its chat. */
  sideQuestionPosition?: { index: number; count: number };
}

interface ScheduleState {
  /** Of all chats; the next to run comes first. */
  schedules: readonly ScheduledTask[];
  /** The one that is to be seen in the list. */
  scheduleFocusId?: string | undefined;
}

/** Assistants that remember; none without a workspace service. */
interface AssistantsState {
  /** Archived ones too. */
  personalBots: readonly PersonalBot[];
  /** Whose they are. */
  personalBotsUid: string | null;
  personalBotsLoaded: boolean;
  /** The newest couldn't be read. */
  personalBotsFailed: boolean;
  /** Nobody is active, and the chief of staff couldn't be brought back. */
  personalBotsChiefFailed: boolean;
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
  surfaces: readonly SurfaceStatus[];
  /** What agents can use; absent until something has shown it. */
  extensions?: ExtensionsSnapshot | undefined;
  /** Why it can't be read. */
  extensionsError: string;
  settingsOpen: boolean;
  settingsTab: string;
  settingsSection: string | null;
}

export interface SidebarState {
  sidebarWidth: number;
  sidebarCollapsed: boolean;
  collapsedProjects: readonly string[];
  /** Sections of the sidebar that show their heading alone. */
  foldedSections: readonly string[];
  pinnedProjects: readonly string[];
  /** "chat:" or "project:" and the id. */
  pinnedOrder: readonly string[];
  pinSort: "manual" | "updated";
  /** How many rows of a group are shown. */
  groupLimits: Readonly<Record<string, number>>;
  search: string;
  searchShown: boolean;
  archived: boolean;
  pinnedOnly: boolean;
  unreadOnly: boolean;
}

/**
 * All that a page shows, at one moment. A snapshot never changes: the next one takes its place, and
 * keeps what stayed the same.
 */
export interface WorkspaceSnapshot
  extends
    AccountState,
    ChatState,
    ComposerState,
    AgentState,
    CanvasState,
    ScheduleState,
    AssistantsState,
    SettingsState,
    SidebarState {
  notice: Notice | null;
}

import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type {
  ChatPermission,
  ChatScope,
  ExecutionMode,
  GoogleBilling,
} from "@zundra/protocol/records/choices";
import type { PermissionRules } from "@zundra/protocol/records/extensions";
import type { ReplyTarget, TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import type { BillingSource } from "@zundra/protocol/schemas";
import type { Deed } from "../permissions/decide.ts";
import type { PeerMail } from "./peer-mail.ts";
import type { CodexTools } from "./codex-tools.ts";

/**
 * What works on the turns of chats: one kind of agent. `turns/` drives all of them through this
 * alone and never asks which one runs; what an agent can't do is missing here.
 */
export interface AgentRuntime {
  /** How chats remember what the agent has seen of them. */
  readonly sessions: AgentSessions;
  /** How the program speaks with the agent, where turns have to tell. */
  readonly transport?: TurnRecord["transport"];
  /**
   * Makes the agent ready for a turn of the chat, or fails with a sentence for the user. May give the
   * chat another session, one that the agent's present version can go on with.
   */
  prepare(chat: ChatRecord): Promise<AgentReadiness>;
  /** Starts what the next turn of any chat needs, where that takes a moment. */
  warm?(): Promise<void>;
  /**
   * Who pays for the chat's next turn on Google's side, for all that is known without a wait; the program's own choice
   * where it is absent. A turn is saved with it; the account that `prepare` names, or none, then settles it.
   */
  paidBy?(chat: ChatRecord): GoogleBilling | undefined;
  /**
   * Settles when the agent has begun; its events may come earlier. Rejects with the reason when it
   * can't begin, and with an "AbortError" when it was cancelled before.
   */
  send(input: RuntimeTurnInput): Promise<void>;
  /**
   * Settles when the chat's turn has ended, with all that it started. Does nothing when none runs; rejects
   * only when the turn goes on.
   */
  cancel(chatId: string): Promise<void>;
  /** Fails when the request is no longer open. A request id is used once. */
  answer(chatId: string, requestId: string, answer: RequestAnswer): void | Promise<void>;
  /**
   * Sends a text into the running turn, and settles when the agent has taken it. The program itself shows the
   * user's messages: a runtime makes no item of them.
   */
  steer?(chatId: string, text: string): Promise<void>;
  /** The agent chooses by itself how hard it thinks where the effort is "auto". */
  readonly choosesEffort?: boolean;
  /** The agent knows "/grill-me" and the like; others are told in plain words what is meant. */
  readonly hasCommands?: boolean;
  /** Shortens what the agent remembers of the chat. The work runs as the given turn. */
  compact?(input: RuntimeTurnInput): Promise<void>;
  /** The message that does so, for an agent that takes it like any other. */
  readonly compactMessage?: string;
  /** Reviews the folder's changes in the agent's own way. The work runs as the given turn. */
  review?(input: RuntimeTurnInput): Promise<void>;
  /** Gives a copy of the chat, with all its turns, the agent's own memory of them. */
  fork?(from: ChatRecord, to: ChatRecord): Promise<void>;
  /** Answers beside the chat's turns, without tools and without keeping anything. Ends with the signal. */
  askSideQuestion?(
    input: SideQuestionInput,
    signal: AbortSignal,
    onDelta: (text: string) => void,
    onThoughtDelta: (text: string) => void,
  ): Promise<SideAnswer>;
  /**
   * Writes one JSON answer beside all chats, on the user's own account with the agent's maker. It may only
   * write: the first tool or question of the agent ends the draft as failed. `onAsked` tells who pays as
   * soon as the maker is asked. Fails with a `NoAccountError` while nobody is signed in there.
   */
  draft?(
    input: DraftInput,
    signal: AbortSignal,
    onAsked: (billing: BillingSource) => void,
  ): Promise<SideAnswer>;
  /** What the agent started besides its answer, and goes on with. */
  readonly tasks?: AgentTasks;
  /**
   * Takes the images that one of the program's own tools has read for the agent. False when it has to get them with
   * the tool's result, as every agent without this does.
   */
  takeImages?(
    turn: { chatId: string; turnId: string },
    paths: readonly string[],
    images: readonly ReadImage[],
  ): Promise<boolean>;
  /** Tells the agent the chat's new title. */
  rename?(chat: ChatRecord): void;
  /** Ends all that it still does for a deleted chat, and forgets it. `sessions`: all that the chat ever had. */
  forget?(chat: { id: string; sessions: readonly string[] }): Promise<void>;
  onEvent(listener: (event: RuntimeEvent) => void): () => void;
  /** Ends all turns and children. Can be called twice; the next `send` starts anew. */
  stop(): Promise<void>;
}

/** Helpers and background commands of the chat's running turn. */
export interface AgentTasks {
  /** Tells of them anew, as items. Does nothing when no turn runs. */
  refresh(chatId: string): Promise<void>;
  act(chatId: string, workerId: string, action: string, text?: string): Promise<void>;
  /** Gives what a command has printed so far; "stop" ends it before. */
  background(chatId: string, taskId: string, action: string): Promise<AgentTaskReport>;
}

export interface AgentTaskReport {
  text: string;
  status: string;
  /** There was more than is given here. */
  truncated: boolean;
}

export interface ReadImage {
  /** In base64. */
  data: string;
  mimeType: string;
  /** What the agent is told it is. */
  label: string;
}

export interface SideQuestionInput {
  cwd: string;
  scope?: ChatScope | undefined;
  model: string;
  effort: string;
  prompt: string;
  nativeAccount: boolean;
  /** The Google account that pays, where the agent can work on one. */
  googleAccountId?: string | undefined;
  /** An answer counts only whole, and a failure is told without what the agent says of it. */
  requireSuccessfulResult?: boolean;
}

export interface DraftInput {
  /** An empty folder, so that nothing around the agent gets into its answer. */
  cwd: string;
  model: string;
  /** What is to be written, in the program's own words. */
  system: string;
  /** Which form the answer has, as a JSON schema. */
  schema: Readonly<Record<string, unknown>>;
  /** What it is written about. May hold foreign text, so it is never an instruction. */
  data: string;
}

/** Nobody is signed in with the agent's maker. */
export class NoAccountError extends Error {
  override name = "NoAccountError";
}

export interface SideAnswer {
  /** All of it, also when it came piece by piece. */
  text: string;
  thought?: string | undefined;
  /** As the agent itself would name the conversation. */
  title?: string | undefined;
  usage?: unknown;
}

export interface AgentReadiness {
  /** A session of another version is not gone on with. */
  engineVersion?: string | undefined;
  /** Who pays the agent's maker, on an account of the user's. */
  nativeBilling?: TurnRecord["nativeBilling"];
  /** Under which the chat's record keeps the session, for an agent that has one for each account. */
  sessionKey?: string | undefined;
  /** The Google account that pays for the turn. */
  googleAccountId?: string | undefined;
  /** Tells the user why the agent begins a new session, or who pays instead, if that isn't their own choice. */
  transition?: string | undefined;
}

/** A session that the agent can go on with. */
export interface KnownSession {
  sessionId: string;
  /** How many of the chat's turns it has seen, counted from the first. */
  seenTurns: number;
  engineVersion?: string | undefined;
}

/** Where an agent's sessions stand in a chat's record. Changes only that record; others save it. */
export interface AgentSessions {
  /** The session for the chat's next turn; nothing when it begins a new one. */
  find(chat: ChatRecord, readiness: AgentReadiness): KnownSession | undefined;
  /** The turn works in this session. Called at each "session" event. */
  bind(chat: ChatRecord, turn: TurnRecord, session: Omit<KnownSession, "seenTurns">): void;
  /** The session has seen the turn, and all before it. Called when the turn ends. */
  seen(chat: ChatRecord, turn: TurnRecord): void;
}

/** A tool server as agents start or reach it. Headers and variables may hold secrets. */
export interface RuntimeToolServer {
  name: string;
  enabled?: boolean;
  url?: string;
  headers?: Record<string, string>;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
}

export interface RuntimeSkill {
  /** The skill's folder, or its `SKILL.md`. */
  path: string;
  enabled?: boolean;
}

/** The workbench that a turn belongs to, for an agent of another one. */
export interface TurnHost {
  tools: CodexTools;
  /** What its user always wants agents to know. Stands in the instructions of `tools`, too. */
  rules: string;
  /** What other chats want of the turn's agent, between two of its steps. */
  peerBoundary: () => Promise<PeerMail>;
}

/** Everything that one turn needs. The runtime owns it once `send` has it. */
export interface RuntimeTurnInput {
  chatId: string;
  turnId: string;
  cwd: string;
  permission: ChatPermission;
  scope: ChatScope;
  /** The chat works in a folder of the user's, or was given files. */
  hasWorkspaceContext: boolean;
  executionMode: ExecutionMode;
  /** Nothing may be changed, and nobody is asked to allow it. */
  readOnly: boolean;
  workflowKind?: TurnRecord["workflowKind"];
  replyTo?: ReplyTarget;
  customAgent?: string;
  /** As the agent names it: a Gemini model, or one of the agent's own. */
  model: string;
  effort: string;
  /** What the agent reads. */
  prompt: string;
  /** What the user wrote, by which an automatic model is chosen. */
  routingPrompt: string;
  /** The agent's own session to go on with, and which version of the agent made it. */
  sessionId?: string;
  sessionEngineVersion?: string;
  /** The turns that the session has not seen, told as text. */
  context?: string;
  /** All earlier turns, for an agent that has to begin anew. Fails when they are too large to be told. */
  fullContext: () => string;
  attachments: readonly ChatAttachment[];
  /** The agent works on an account of the user's with its maker, not on Gemini. */
  nativeAccount: boolean;
  /** Who pays on Google's side, as the turn's record says. An agent that would have to ask at another's cost fails. */
  billingSource?: GoogleBilling | undefined;
  /** The Google account that pays, where the agent can work on one. */
  googleAccountId?: string;
  /** What the user always allows, wants to be asked or forbids; for an agent that obeys such rules. */
  permissionRules?: PermissionRules;
  /** Neither tools nor anything else that the user has added. */
  toolsDisabled?: boolean;
  /** Under which name the gateway tells of this turn's web searches. */
  searchOwner?: string;
  /** Further folders that the agent may use; all exist. */
  extraDirs: readonly string[];
  /** Where the chat is another workbench's than the agent. */
  host?: TurnHost;
  /** By name; includes the program's own tools while the turn has a lease. */
  mcpServers: Readonly<Record<string, RuntimeToolServer>>;
  skills: readonly RuntimeSkill[];
  /**
   * Resolves when the state of the folder is on record, so that everything can be undone. The agent
   * starts at once, but gets its prompt only after this. A rejection cancels the start.
   */
  mayWrite: Promise<void>;
}

/** Where something belongs that a helper of the agent did: the id of the helper's own item. */
interface InHelper {
  in?: string;
}

/** An approval or a question, in the words of the agent that asks. */
export interface RuntimeRequest {
  /** The runtime's own; used once. */
  id: string;
  method: string;
  params: Record<string, unknown>;
  /** What the agent wants leave for; missing for mere questions. */
  deed?: Deed;
}

export interface RuntimeNotice {
  severity: "error" | "warning" | "info";
  category?: "quota" | "auth";
  title: string;
  description: string;
}

/** An event that doesn't say yet to which turn it belongs. */
export type TurnHappening =
  /** The agent goes on in this session; `contextCarried`: a new one, which was told all turns. */
  | { type: "session"; sessionId: string; engineVersion?: string; contextCarried?: boolean }
  /** A new item, or a newer state of one. */
  | ({ type: "item"; item: TurnItem } & InHelper)
  /** Text for an item that was told before; `index` counts the parts of a reasoning's summary. */
  | ({
      type: "delta";
      itemId: string;
      kind: "text" | "reasoning" | "output";
      delta: string;
      index?: number;
    } & InHelper)
  /** The agent begins its answer anew: items that are not finished count no more. "offline": once there is a network. */
  | { type: "recovery"; recovery: "retrying" | "offline" }
  | { type: "request"; request: RuntimeRequest }
  | { type: "request-cancelled"; requestId: string }
  | { type: "commands"; commands: { name: string; description?: string; inputHint?: string }[] }
  | { type: "session-info"; title: string }
  | { type: "context-usage"; contextUsage: { used: number; size: number } }
  | { type: "notice"; notice: RuntimeNotice }
  /** What the turn has used so far, in the agent's own form. May come after the end. */
  | { type: "usage"; usage: Record<string, unknown> }
  /** Each turn has exactly one. What comes later is dropped, usage excepted. */
  | {
      type: "completed";
      status: "completed" | "failed" | "interrupted";
      sessionId?: string;
      engineVersion?: string;
      error?: string;
      usage?: Record<string, unknown>;
      /** Which model has answered, where the agent may have chosen another one than it was asked for. */
      model?: string;
    };

/**
 * What a runtime tells of a turn while it runs. `turnId` is the one that the turn was given, whatever the
 * agent calls it.
 */
export type RuntimeEvent = TurnHappening & { chatId: string; turnId: string };

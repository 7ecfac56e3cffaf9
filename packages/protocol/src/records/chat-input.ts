import type { Effort } from "../schemas.ts";
import type { ChatAgent, ChatModule, ChatPermission, ChatScope, ExecutionMode } from "./choices.ts";
import type { ReplyTarget } from "./turn.ts";

/** Of a message, in UTF-16 code units. */
export const longestMessage = 200_000;

/** What a new chat begins with; the rest has defaults. */
export interface ChatOptions {
  agent?: ChatAgent;
  model?: string;
  effort?: Effort;
  scope?: ChatScope;
  cwd?: string | null;
  permission?: ChatPermission;
  module?: ChatModule;
  executionMode?: ExecutionMode;
  customAgent?: string;
  projectId?: string | null;
}

/** What changes in a chat, or in what the user marked on its turns. */
export interface ChatChanges {
  title?: string;
  archived?: boolean;
  pinned?: boolean;
  unread?: boolean;
  agent?: ChatAgent;
  model?: string;
  effort?: Effort;
  permission?: ChatPermission;
  executionMode?: ExecutionMode;
  /** Empty: none. */
  customAgent?: string;
  scope?: ChatScope;
  cwd?: string;
  turnFeedback?: { turnId: string; feedback: "up" | "down" | null };
  turnBookmark?: { turnId: string; bookmarked: boolean };
  /** The same emoji again, or null, takes it away. */
  turnReaction?: { turnId: string; emoji: string | null };
  turnPin?: { turnId: string; pinned: boolean };
}

export interface SendOptions {
  /** Makes a message that is sent twice arrive once. */
  clientMessageId?: string;
  /** What the transcript shows in place of the text. */
  displayText?: string;
  workflowKind?: "plan" | "review" | "schedule" | "goal";
  readOnly?: boolean;
  replyTo?: ReplyTarget;
}

/** For "fork". */
export interface ChatActionOptions {
  /** The last turn to keep; without one all are copied. */
  turnId?: string;
  /** Drop that turn too. */
  before?: boolean;
  /** Cut the chat itself back, in place of making a branch. */
  inPlace?: boolean;
  /** "check" only tells what restoring the files would do. */
  restoreFiles?: "check" | "smart" | "force" | "none";
}

/** The user's answer to an approval or a question. */
export interface RequestAnswer {
  decision?: "accept" | "acceptForSession" | "decline" | "cancel";
  /** By question id: the answer as text. */
  answers?: Record<string, string>;
  /** By question id: what was typed or chosen. The second is for requests that name an adapter. */
  questionAnswers?: Record<string, { text: string } | { selectedOptionIds: string[] }>;
  sdkAnswers?: Record<string, { text: string } | { selectedOptionIds: string[] }>;
  /** The fields of a form. */
  content?: Record<string, unknown>;
  optionId?: string;
}

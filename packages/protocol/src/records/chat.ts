import * as z from "zod/mini";
import { effortSchema } from "../schemas.ts";
import {
  chatAgentSchema,
  executionModeSchema,
  moduleSchema,
  permissionSchema,
  scopeSchema,
} from "./choices.ts";
import { record, time } from "./record.ts";
import { turnRecordSchema } from "./turn.ts";
import { wayBackSchema } from "./way-back.ts";

const agentSessionSchema = record({
  sessionId: z.string(),
  /** How many of the chat's turns the session has seen. */
  seenTurns: z.number(),
  engineVersion: z.optional(z.string()),
  get previousVersions() {
    return z.optional(z.record(z.string(), agentSessionSchema));
  },
});
export type AgentSession = z.infer<typeof agentSessionSchema>;

const threadBindingSchema = record({
  threadId: z.nullable(z.string()),
  seenTurns: z.optional(z.number()),
  namespace: z.optional(z.string()),
});

/** What the user chose to answer a chat: agent, model and how freely it works. */
const chatSelectionSchema = record({
  agent: z.optional(chatAgentSchema),
  model: z.optional(z.string()),
  effort: z.optional(effortSchema),
  permission: z.optional(permissionSchema),
  executionMode: z.optional(executionModeSchema),
  customAgent: z.optional(z.string()),
});
export type ChatSelection = z.infer<typeof chatSelectionSchema>;

/** What the agents remember of a chat. */
export const sessionFields = {
  /** The engine's thread that holds the conversation. */
  threadId: z.nullable(z.string()),
  agentSessions: z.optional(z.record(z.string(), agentSessionSchema)),
  agentThreads: z.optional(z.record(z.string(), threadBindingSchema)),
  codexThreads: z.optional(z.record(z.string(), z.record(z.string(), threadBindingSchema))),
  threadNamespace: z.optional(z.string()),
  engineSeenTurns: z.optional(z.number()),
};

const chatFields = {
  id: z.string(),
  ...sessionFields,
  title: z.string(),
  createdAt: time,
  /** Orders the chat list. */
  updatedAt: time,
  archived: z.boolean(),
  /** "waiting" while an approval or a question waits for the user. */
  status: z.enum(["idle", "running", "waiting", "error"]),
  /** Absent in older chats, which then count as "zundra". */
  agent: z.optional(chatAgentSchema),
  model: z.optional(z.string()),
  effort: z.optional(effortSchema),
  scope: z.optional(scopeSchema),
  /** The agent's working folder. */
  cwd: z.optional(z.string()),
  permission: z.optional(permissionSchema),
  module: z.optional(moduleSchema),
  executionMode: z.optional(executionModeSchema),
  customAgent: z.optional(z.string()),
  projectId: z.optional(z.string()),
  additionalDirectories: z.optional(z.array(z.string())),
  /**
   * Folders whose files the chat may read as attachments, such as those of the chat it was copied
   * from.
   */
  inheritedAttachmentRoots: z.optional(z.array(z.string())),
  /** The title was derived from the first message and may still be replaced by a better one. */
  automaticTitle: z.optional(z.boolean()),
  generatedTitle: z.optional(z.boolean()),
  pinned: z.optional(z.boolean()),
  unread: z.optional(z.boolean()),
  /** The agents' names for all sessions that the chat ever had: they are deleted with it. */
  everySession: z.optional(z.array(z.string())),
  agentCommands: z.optional(z.array(record({ name: z.string() }))),
  threadProvider: z.optional(z.string()),
  /** Chosen while the chat was busy: it counts from the next turn on. */
  pendingSelection: z.optional(chatSelectionSchema),
  /** The user's own selection, restored after a scheduled run that used another. */
  scheduleRestore: z.optional(
    record({ version: z.literal(1), runId: z.string(), selection: chatSelectionSchema }),
  ),
  /** The last steps back that can still be undone. */
  wayBack: z.optional(wayBackSchema),
  /** Marks a saved cloud conversation, which can only be read. */
  remoteWorkspace: z.optional(z.unknown()),
};

export const chatRecordSchema = record({ ...chatFields, turns: z.array(turnRecordSchema) });
export type ChatRecord = z.infer<typeof chatRecordSchema>;

/** A chat without its turns: one row of the index. */
export const chatSummarySchema = record({
  ...chatFields,
  turnCount: z.number(),
  lastTurnActivityAt: z.optional(time),
  /** How the agent's last answer begins. */
  lastWords: z.optional(z.string()),
});
export type ChatSummary = z.infer<typeof chatSummarySchema>;

/** Nothing in the list needs them, and in 5,000 rows they would weigh megabytes. */
const {
  agentCommands: _commands,
  agentThreads: _threads,
  everySession: _sessions,
  ...rowFields
} = chatSummarySchema.shape;

/** A row of the chat list that pages show. */
export const chatListRowSchema = record({
  ...rowFields,
  scheduledTaskCount: z.number(),
  hasSavedDraft: z.boolean(),
});
export type ChatListRow = z.infer<typeof chatListRowSchema>;

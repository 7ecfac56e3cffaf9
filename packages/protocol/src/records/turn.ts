import * as z from "zod/mini";
import { effortSchema } from "../schemas.ts";
import { chatAttachmentSchema } from "./attachment.ts";
import { chatAgentSchema, executionModeSchema, googleBillingSchema } from "./choices.ts";
import { record, time } from "./record.ts";

const planStepSchema = record({
  step: z.string(),
  /** "pending", "inProgress" or "completed". */
  status: z.string(),
  priority: z.optional(z.string()),
});

const fileChangeSchema = record({
  path: z.string(),
  /** "add", "update" or "delete", or the same as a record. */
  kind: z.union([z.string(), record({ type: z.string() })]),
  diff: z.optional(z.string()),
});
export type FileChange = z.infer<typeof fileChangeSchema>;

/**
 * One step of a turn: a message, a command, a tool call, a search, … Engines share one vocabulary
 * but fill items as they like, so this is one flat list of what an item of any type may carry.
 */
export const turnItemSchema = record({
  /** Unique within its list. */
  id: z.string(),
  /**
   * "userMessage", "agentMessage", "commandExecution", …; an engine may send types that we don't
   * know.
   */
  type: z.string(),
  /**
   * "starting", "inProgress", "completed", "failed", "interrupted", "declined", or an engine's own
   * word.
   */
  status: z.optional(z.string()),
  error: z.optional(z.unknown()),

  // Messages, reasoning, compaction
  text: z.optional(z.string()),
  /** What the transcript shows in place of the text that the engine received. */
  displayText: z.optional(z.string()),
  content: z.optional(z.unknown()),
  attachments: z.optional(z.array(chatAttachmentSchema)),
  /** "commentary" marks progress notes, as opposed to the answer. */
  phase: z.optional(z.string()),
  parentToolUseId: z.optional(z.string()),
  summary: z.optional(z.array(z.string())),
  fromChatId: z.optional(z.string()),
  fromTitle: z.optional(z.string()),
  fromAgent: z.optional(z.string()),

  // Plans
  plan: z.optional(z.array(planStepSchema)),
  explanation: z.optional(z.string()),

  // Commands and file changes
  command: z.optional(z.unknown()),
  cwd: z.optional(z.string()),
  aggregatedOutput: z.optional(z.nullable(z.string())),
  exitCode: z.optional(z.nullable(z.number())),
  changes: z.optional(z.array(fileChangeSchema)),

  // Tool calls
  tool: z.optional(z.string()),
  name: z.optional(z.string()),
  server: z.optional(z.string()),
  title: z.optional(z.string()),
  callId: z.optional(z.string()),
  arguments: z.optional(z.unknown()),
  result: z.optional(z.unknown()),
  /** What our own media tool answered to this call. */
  mediaResult: z.optional(z.unknown()),
  /** The media tool's last word on its progress, while the call is pending. */
  progressNote: z.optional(z.string()),
  questions: z.optional(z.unknown()),
  internalSkillsDirectory: z.optional(z.boolean()),
  /** Of which skill a file was read, where agents read copies. */
  skillReference: z.optional(z.unknown()),

  // Web searches
  query: z.optional(z.string()),
  queries: z.optional(z.array(z.string())),
  action: z.optional(z.unknown()),
  results: z.optional(z.unknown()),

  // Helper agents and background tasks
  threadId: z.optional(z.string()),
  agent: z.optional(z.string()),
  role: z.optional(z.string()),
  /** The helper's own steps. */
  get items() {
    return z.optional(z.array(turnItemSchema));
  },
  startedAt: z.optional(time),
  completedAt: z.optional(time),
  agentTurnId: z.optional(z.string()),
  usage: z.optional(z.unknown()),
  retry: z.optional(z.string()),
  pendingMessages: z.optional(z.unknown()),
  /** Its steps could not be read anew. */
  inspectionError: z.optional(z.string()),
  taskId: z.optional(z.string()),
  conversationId: z.optional(z.string()),
  isDaemon: z.optional(z.boolean()),
  output: z.optional(z.string()),
  outputTruncated: z.optional(z.boolean()),

  // Generated images
  path: z.optional(z.string()),
  source: z.optional(z.string()),
  billing: z.optional(z.string()),
  imageModel: z.optional(z.string()),
  imageModelName: z.optional(z.string()),

  // What the user allowed or refused
  decision: z.optional(z.string()),
  targetTitle: z.optional(z.string()),
  scope: z.optional(z.string()),
  request: z.optional(z.unknown()),
});
export type TurnItem = z.infer<typeof turnItemSchema>;

/** One file that a turn added, changed or deleted, with the stored contents before and after. */
const checkpointFileSchema = record({
  path: z.string(),
  relativePath: z.string(),
  kind: z.enum(["add", "update", "delete"]),
  /** SHA-256 of the content; null where there is no such file. */
  beforeHash: z.nullable(z.string()),
  afterHash: z.nullable(z.string()),
  beforeMode: z.optional(z.number()),
  afterMode: z.optional(z.number()),
  reverseDiff: z.optional(z.string()),
});
export type CheckpointFile = z.infer<typeof checkpointFileSchema>;

const turnCheckpointSchema = record({
  turnId: z.string(),
  createdAt: time,
  files: z.array(checkpointFileSchema),
});
export type TurnCheckpoint = z.infer<typeof turnCheckpointSchema>;

/** The earlier message that a submission answers. */
export const replyTargetSchema = record({
  turnId: z.string(),
  itemId: z.optional(z.string()),
  role: z.enum(["user", "assistant"]),
  authorName: z.optional(z.string()),
  excerpt: z.string(),
  selectedText: z.optional(z.string()),
  attachmentName: z.optional(z.string()),
});
export type ReplyTarget = z.infer<typeof replyTargetSchema>;

const reactionSchema = record({ emoji: z.string(), by: z.string(), at: time });
export type Reaction = z.infer<typeof reactionSchema>;

/** "reconnecting" stands in older files only; "queued" waits for the cloud. */
const turnStatusSchema = z.enum([
  "starting",
  "inProgress",
  "reconnecting",
  "queued",
  "completed",
  "failed",
  "interrupted",
]);
export type TurnStatus = z.infer<typeof turnStatusSchema>;

/** One submission of the user, a schedule or a goal, with everything the agent did in reply. */
export const turnRecordSchema = record({
  /** "draft-…" until the app-server gives its own id. */
  id: z.string(),
  clientMessageId: z.optional(z.string()),
  /** SHA-256 of the submission; present exactly when `clientMessageId` is. */
  submissionFingerprint: z.optional(z.string()),
  status: turnStatusSchema,
  startedAt: time,
  completedAt: z.optional(time),
  /** The chat that ran the turn; copies in other chats are not counted as usage again. */
  usageOwner: z.optional(z.string()),
  usageSession: z.optional(z.string()),
  queueId: z.optional(z.string()),
  scheduleTaskId: z.optional(z.string()),
  scheduleRunId: z.optional(z.string()),
  firstInSession: z.optional(z.boolean()),
  agent: z.optional(chatAgentSchema),
  model: z.optional(z.string()),
  effort: z.optional(effortSchema),
  /** The agent may change nothing, though it neither plans nor reviews. */
  readOnly: z.optional(z.boolean()),
  executionMode: z.optional(executionModeSchema),
  workflowKind: z.optional(z.enum(["plan", "review", "schedule", "goal"])),
  replyTo: z.optional(replyTargetSchema),
  billingSource: z.optional(googleBillingSchema),
  nativeBilling: z.optional(z.enum(["anthropic-api", "claude-account"])),
  transport: z.optional(z.enum(["acp", "sdk", "cli"])),
  runtimeSessionKey: z.optional(z.string()),
  /** How many earlier turns were quoted to an engine session that had not seen them. */
  handoff: z.optional(record({ turns: z.number() })),
  items: z.array(turnItemSchema),
  /** Why the turn failed, for the user. */
  error: z.optional(z.string()),
  /** It was stopped because the program was closed, or killed. */
  endedWithProgram: z.optional(z.boolean()),
  /** Present only while the engine tries again. */
  retry: z.optional(z.string()),
  /** Token counts in the engine's own form. */
  usage: z.optional(z.unknown()),
  contextUsage: z.optional(record({ used: z.number(), size: z.number() })),
  checkpoint: z.optional(turnCheckpointSchema),
  goalCompleted: z.optional(record({ iterations: z.number(), durationSec: z.number() })),
  feedback: z.optional(z.enum(["up", "down"])),
  bookmarked: z.optional(z.boolean()),
  pinned: z.optional(z.boolean()),
  reactions: z.optional(z.array(reactionSchema)),
});
export type TurnRecord = z.infer<typeof turnRecordSchema>;

const { items: _items, checkpoint: _checkpoint, ...turnFields } = turnRecordSchema.shape;

/** What a turn says of itself, without its items and files. */
export const turnFieldsSchema = record(turnFields);

import * as z from "zod/mini";
import { StorageMode } from "../manifest.ts";
import { ifKnown, orElse } from "../page-api/arguments.ts";
import { executionModeSchema, moduleSchema, permissionSchema } from "../records/choices.ts";
import {
  agentIdSchema,
  billingSourceSchema,
  boundedMap,
  boundedText,
  effortSchema,
  recordIdSchema,
  safeIntegerSchema,
  timestampSchema,
} from "../schemas.ts";

const id = recordIdSchema;
const count = safeIntegerSchema;
const flag = z.optional(z.boolean());
const time = timestampSchema;

/** More than any chat or message that a person could read. */
export const maxTextLength = 16 * 1024 * 1024;
const maxListLength = 100_000;

export const list = <Element extends z.core.SomeType>(element: Element, maximum = maxListLength) =>
  z.array(element).check(z.maxLength(maximum));

const selectionFields = {
  agent: agentIdSchema,
  model: id,
  effort: effortSchema,
  permission: permissionSchema,
  executionMode: z.optional(executionModeSchema),
  customAgent: z.optional(id),
};

/** What answers in a session, and what it may do. */
export const sessionSelection = z.object(selectionFields);
export type SessionSelection = z.infer<typeof sessionSelection>;

export const turnSelection = z.object({ ...selectionFields, autoModel: flag, autoEffort: flag });

/** What a session is made with. */
export const sessionConfig = z.object({
  ...selectionFields,
  module: z.optional(moduleSchema),
  scope: z.enum(["scratch", "folder"]),
  workspaceId: id,
  cwd: z.optional(boundedText(4096)),
  projectId: z.optional(id),
  targetDeviceId: z.optional(id),
  storageMode: z.optional(StorageMode),
});
export type SessionConfig = z.infer<typeof sessionConfig>;

/** A word of a service that is newer than this program counts as the most cautious that we know. */
const toldFields = {
  effort: orElse(effortSchema, "auto"),
  permission: orElse(permissionSchema, "ask"),
  executionMode: z.optional(orElse(executionModeSchema, "plan")),
};

/** A session as it is listed. */
export const sessionSummary = z.extend(sessionConfig, {
  ...toldFields,
  module: ifKnown(moduleSchema),
  storageMode: z.optional(orElse(StorageMode, "local")),
  id,
  title: boundedText(1024),
  status: orElse(z.enum(["idle", "running", "waiting", "error"]), "idle"),
  createdAt: time,
  updatedAt: time,
  archived: z.boolean(),
  pinned: z.boolean(),
  unread: z.boolean(),
  turnCount: count,
  /** What was chosen while a turn runs; it holds from the next one on. */
  pendingSelection: ifKnown(z.partial(sessionSelection)),
});
export type SessionSummary = z.infer<typeof sessionSummary>;

/** The passage that a message answers. */
export const replyQuote = z.object({
  turnId: id,
  itemId: z.optional(id),
  role: z.enum(["user", "assistant"]),
  authorName: z.optional(boundedText(120)),
  excerpt: boundedText(1200),
  selectedText: z.optional(boundedText(1200)),
  attachmentName: z.optional(boundedText(260)),
});

export const emoji = boundedText(16, 1);

export const turnReaction = z.object({
  emoji,
  by: z._default(z.enum(["user", "assistant"]), "user"),
  at: time,
});

const tokenCounts = {
  inputTokens: z.optional(count),
  outputTokens: z.optional(count),
  cachedInputTokens: z.optional(count),
  cacheCreationInputTokens: z.optional(count),
  cacheWriteInputTokens: z.optional(count),
  totalTokens: z.optional(count),
  reasoningOutputTokens: z.optional(count),
};

export const tokenBreakdown = z.object(tokenCounts);
export type TokenBreakdown = z.infer<typeof tokenBreakdown>;

export const turnUsage = z.object({
  ...tokenCounts,
  modelContextWindow: z.optional(count),
  last: z.optional(tokenBreakdown),
  total: z.optional(tokenBreakdown),
  reported: z.optional(tokenBreakdown),
});
export type TurnUsage = z.infer<typeof turnUsage>;

export const turnContextUsage = z.object({ used: count, size: count.check(z.gt(0)) });

/** A step of a turn; whatever else it carries stays with it. */
export const visibleItem = z.looseObject({
  id,
  type: boundedText(96, 1),
  text: z.optional(boundedText(maxTextLength)),
});

export const sessionTurn = z.object({
  id,
  status: orElse(
    z.enum(["starting", "inProgress", "completed", "failed", "interrupted", "waiting"]),
    "interrupted",
  ),
  items: list(visibleItem),
  ...selectionFields,
  ...toldFields,
  agent: orElse(agentIdSchema, "zundra"),
  permission: z.optional(orElse(permissionSchema, "ask")),
  billingSource: ifKnown(billingSourceSchema),
  startedAt: time,
  completedAt: z.optional(time),
  error: z.optional(boundedText(2048)),
  /** The id that the message had where it was written. */
  clientMessageId: z.optional(id),
  replyTo: z.optional(replyQuote),
  feedback: ifKnown(z.enum(["up", "down"])),
  bookmarked: flag,
  pinned: flag,
  reactions: z.optional(list(turnReaction, 12)),
  usage: z.optional(turnUsage),
  contextUsage: z.optional(turnContextUsage),
  /** Devices that the turn worked on. */
  touchedDevices: z.optional(list(id, 16)),
  midTurnDeviceDisconnected: flag,
});
export type SessionTurn = z.infer<typeof sessionTurn>;

/** An approval or answer that an agent waits for. */
export const sessionRequest = z.object({
  id,
  chatId: id,
  method: boundedText(180, 1),
  agent: ifKnown(agentIdSchema),
  params: z.optional(boundedMap(z.string(), z.unknown(), 1000)),
});
export type SessionRequest = z.infer<typeof sessionRequest>;

const areDistinct = (records: readonly { id: string }[]) =>
  new Set(records.map((record) => record.id)).size === records.length;

/** The whole of a session, as it is after the event `seq`. */
export const sessionDocument = z
  .object({
    seq: count,
    chat: sessionSummary,
    turns: list(sessionTurn),
    requests: list(sessionRequest),
  })
  .check(
    z.refine(
      ({ chat, requests }) => requests.every(({ chatId }) => chatId === chat.id),
      "A request of another chat",
    ),
    z.refine(({ turns, requests }) => areDistinct(turns) && areDistinct(requests), "Repeated ids"),
  );
export type SessionDocument = z.infer<typeof sessionDocument>;

/** A page of the list of sessions. */
export const indexPage = z.object({
  /** Each a `sessionSummary`. There may be hundreds: whoever reads them checks one after the other. */
  chats: list(z.unknown()),
  /** Sessions that are gone since the cursor. */
  removed: list(id),
  /** What to ask for next. */
  cursor: boundedText(1024),
  /** Whether the next page is already there. */
  more: z.boolean(),
});

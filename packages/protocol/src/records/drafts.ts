import * as z from "zod/mini";
import { effortSchema } from "../schemas.ts";
import { chatAttachmentSchema } from "./attachment.ts";
import {
  chatAgentSchema,
  executionModeSchema,
  moduleSchema,
  permissionSchema,
  scopeSchema,
} from "./choices.ts";
import type { TextChange } from "../text-change.ts";
import { record, time } from "./record.ts";

/** The chat settings chosen in the composer. */
const draftConfigSchema = record({
  model: z.string(),
  effort: effortSchema,
  permission: permissionSchema,
  scope: scopeSchema,
  /** An absolute path, or an address such as `cloud://…`. */
  cwd: z.nullable(z.string()),
  executionMode: z.optional(executionModeSchema),
  customAgent: z.optional(z.string()),
  agent: z.optional(chatAgentSchema),
  additionalDirectories: z.optional(z.array(z.string())),
  workspaceId: z.optional(z.string()),
  targetDeviceId: z.optional(z.string()),
});
export type DraftConfig = z.infer<typeof draftConfigSchema>;

/** What was typed for one chat, or for a new one, and not yet sent. */
export const draftEntrySchema = record({
  key: z.string(),
  module: moduleSchema,
  agent: chatAgentSchema,
  /** The draft's chat; null for a new one. */
  selected: z.nullable(z.string()),
  /** A chat made for a new draft before it was sent, so that it can hold attachments. */
  stagedChatId: z.nullable(z.string()),
  draft: z.string(),
  attachments: z.array(chatAttachmentSchema),
  projectId: z.nullable(z.string()),
  config: draftConfigSchema,
  /** The entry is a submission on its way. */
  pending: z.optional(z.literal(true)),
  clientMessageId: z.optional(z.string()),
  submissionChatId: z.optional(z.string()),
});
export type DraftEntry = z.infer<typeof draftEntrySchema>;

/** All drafts of one window. */
export const draftSnapshotSchema = record({
  /** The key of the draft that the window shows. */
  currentKey: z.string(),
  entries: z.array(draftEntrySchema),
  /** Attachments that the window has seen: one that it leaves out was removed, not overlooked. */
  knownAttachmentIds: z.optional(z.array(z.string())),
  /** By the name of a field: what stands in it, as JSON. These are other fields than the composer. */
  fields: z.optional(z.record(z.string(), z.string())),
});
export type DraftSnapshot = z.infer<typeof draftSnapshotSchema>;

/** A draft of which only the text has changed since the last edit. */
export interface DraftTextChange extends TextChange {
  key: string;
  /** How long the text was: whoever has another one has missed something. */
  before: number;
}

/** What an edit changed in the drafts of one window. */
export interface DraftChanges extends Pick<DraftSnapshot, "currentKey" | "knownAttachmentIds"> {
  /** The keys of all drafts that there are now, in their order. */
  keys: readonly string[];
  /** The drafts that are new or other than before; all of them after a save that failed. */
  changed: readonly DraftEntry[];
  /** Those that are long, and so come without what hasn't changed. */
  texts?: readonly DraftTextChange[];
  /** Fields that are new or other than before, and null for those that are done with. */
  fields?: Readonly<Record<string, string | null>>;
  /** They are on the disk when the answer comes, and not some time later: something else relies on it. */
  atOnce?: boolean;
}

/** What of a draft couldn't be saved; all other drafts are. */
export const draftProblemSchema = record({
  key: z.string(),
  part: z.enum(["files", "characters", "draft"]),
  /** How many of how many there are. */
  saved: z.number(),
  count: z.number(),
});
export type DraftProblem = z.infer<typeof draftProblemSchema>;

/** A saved draft as the list of drafts shows it. */
export const savedDraftSchema = record({
  /** The window that saved it. */
  owner: z.string(),
  key: z.string(),
  chatId: z.nullable(z.string()),
  /** Its first 160 characters. */
  text: z.string(),
  attachmentNames: z.array(z.string()),
  updatedAt: time,
});
export type SavedDraft = z.infer<typeof savedDraftSchema>;

/** What was written for a chat in a window that is closed. */
export const leftDraftSchema = record({ owner: z.string(), entry: draftEntrySchema });
export type LeftDraft = z.infer<typeof leftDraftSchema>;

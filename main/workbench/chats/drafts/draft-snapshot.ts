import { validateContextReference } from "@zundra/protocol/context-references";
import { isAbsolutePath } from "@zundra/protocol/paths";
import {
  chatAgentSchema,
  executionModeSchema,
  moduleSchema,
  permissionSchema,
  scopeSchema,
} from "@zundra/protocol/records/choices";
import type { DraftEntry, DraftSnapshot } from "@zundra/protocol/records/drafts";
import { effortSchema } from "@zundra/protocol/schemas";
import * as z from "zod";
import { uuidForm } from "../../uuid.ts";

/** Of one draft. */
export const maximumFiles = 100;
export const maximumCharacters = 2_000_000;

const chatIdPattern = new RegExp(
  `^(?:${uuidForm}|bot(?:chat|run)_[0-9a-f]{32}|import-[0-9a-f]{64})$`,
);
const projectIdPattern = new RegExp(`^(?:${uuidForm}|prj_[0-9a-f]{24})$`);

/** Attachments that only their chat can find. */
const chatAttachment =
  /^(?:zundra-(?:attachment|local-context):[0-9a-f-]{36}$|@context\/[0-9a-f-]{36}\/|zundra-context-reference:[^\0\r\n]+$)/;

const messages = {
  draft: "Invalid saved draft.",
  snapshot: "Invalid draft snapshot.",
  owner: "Invalid draft owner.",
  chat: "Invalid saved draft chat.",
  submission: "Invalid saved submission ID.",
  key: "Invalid draft key.",
  settings: "Invalid saved draft scope.",
  agent: "Invalid saved draft agent.",
  workspace: "Invalid saved draft workspace.",
  directory: "Invalid saved additional directory.",
  mode: "Invalid saved execution mode.",
  customAgent: "Invalid saved custom agent.",
  folder: "Invalid draft folder.",
  attachments: "Invalid draft attachments.",
  attachment: "Invalid draft attachment.",
  attachmentPath: "Invalid draft attachment path.",
  known: "Invalid attachment acknowledgements.",
};

const text = (maximum: number, message = messages.draft) =>
  z
    .string(message)
    .max(maximum, message)
    .refine((value) => !value.includes("\0"), message);
const matching = (pattern: RegExp, message: string) => z.string(message).regex(pattern, message);
const folder = (message: string) =>
  text(8192, message).refine(
    (value) => isAbsolutePath(value) || /^(?:cloud|git|browser):\/\/[^\s\0]/.test(value),
    message,
  );

const chatId = matching(chatIdPattern, messages.chat);
const shortName = text(192, messages.workspace).regex(/^[^\r\n]+$/, messages.workspace);

const reference = z.unknown().transform((value, context) => {
  try {
    return validateContextReference(value);
  } catch (error) {
    context.addIssue((error as Error).message);
    return z.NEVER;
  }
});

/** An object that refuses unknown fields when `strict`, and else leaves them out. */
function fields<Shape extends z.ZodRawShape>(
  shape: Shape,
  { strict, invalid, unknown }: { strict: boolean; invalid: string; unknown: string },
) {
  const error = (issue: { code?: string }) =>
    issue.code === "unrecognized_keys" ? unknown : invalid;
  return strict ? z.strictObject(shape, { error }) : z.object(shape, { error });
}

function makeEntrySchema(strict: boolean) {
  const attachment = fields(
    {
      kind: z.enum(["file", "image", "folder"], messages.attachment),
      size: z.number(messages.attachment).min(0, messages.attachment),
      path: text(8192),
      id: text(160),
      name: text(1024),
      reference: reference.optional(),
    },
    { strict, invalid: messages.attachment, unknown: "Unknown saved attachment fields." },
  );
  const config = fields(
    {
      effort: z.enum(effortSchema.options, messages.settings),
      permission: z.enum(permissionSchema.options, messages.settings),
      scope: z.enum(scopeSchema.options, messages.settings),
      agent: z.enum(chatAgentSchema.options, messages.agent).optional(),
      workspaceId: shortName.optional(),
      targetDeviceId: shortName.optional(),
      additionalDirectories: z
        .array(folder(messages.directory), messages.directory)
        .max(100, messages.directory)
        .optional(),
      executionMode: z.enum(executionModeSchema.options, messages.mode).optional(),
      customAgent: matching(/^(?:[A-Za-z0-9][\w-]{0,79})?$/, messages.customAgent)
        .transform((value) => value || undefined)
        .optional(),
      cwd: folder(messages.folder).nullable(),
      model: text(256),
    },
    { strict, invalid: messages.settings, unknown: "Unknown saved draft configuration." },
  );
  return fields(
    {
      module: z.enum(moduleSchema.options, messages.owner),
      agent: z.enum(chatAgentSchema.options, messages.owner),
      clientMessageId: matching(new RegExp(`^${uuidForm}$`), messages.submission).optional(),
      submissionChatId: chatId
        .nullable()
        .transform((value) => value ?? undefined)
        .optional(),
      selected: chatId.nullable().default(null),
      stagedChatId: chatId.nullable().default(null),
      key: text(160, messages.key),
      config,
      attachments: strict
        ? z.array(attachment, messages.attachments).max(maximumFiles, messages.attachments)
        : z
            .array(z.unknown(), messages.attachments)
            .transform((all) => all.flatMap((each) => attachment.safeParse(each).data ?? [])),
      projectId: matching(projectIdPattern, messages.chat).nullable().default(null),
      draft: strict
        ? text(maximumCharacters)
        : z.string(messages.draft).transform((value) => value.replaceAll("\0", "")),
      pending: z
        .unknown()
        .transform((value) => (value === true ? true : undefined))
        .optional(),
    },
    { strict, invalid: messages.snapshot, unknown: "Unknown saved draft fields." },
  ).refine(hasValidKey, messages.key);
}

const storedEntrySchema = makeEntrySchema(true).refine(
  (entry) => entry.attachments.every(isReachableFrom(entry)),
  messages.attachmentPath,
);
const sentEntrySchema = makeEntrySchema(false).transform((entry) => ({
  ...entry,
  attachments: entry.attachments.filter(isReachableFrom(entry)),
}));

const storedSchema = fields(
  {
    entries: z
      .array(storedEntrySchema, messages.snapshot)
      .refine((list) => new Set(list.map(({ key }) => key)).size === list.length, messages.key),
    currentKey: text(160),
    fields: z.record(z.string(), z.string(), messages.snapshot).optional(),
    knownAttachmentIds: z
      .array(z.string(messages.known).max(160, messages.known), messages.known)
      .max(50_000, messages.known)
      .default([])
      .transform((ids) => [...new Set(ids)]),
  },
  { strict: true, invalid: messages.snapshot, unknown: "Unknown draft snapshot fields." },
).refine(
  ({ entries, currentKey }) =>
    entries.length === 0 || entries.some(({ key }) => key === currentKey),
  "Missing active draft.",
);

/** A key tells the module and the chat, and what became of the draft. */
function hasValidKey(entry: { key: string; module: string; selected: string | null }): boolean {
  const { key, module, selected } = entry;
  const own = `${module}:${selected ?? "new"}`;
  if (key === own) return true;
  if (!key.startsWith(`${own}:`) || !/^[a-z0-9:_-]+$/.test(key)) return false;
  const rest = key.slice(own.length + 1);
  if (/^(?:pending|recovered)-/.test(rest)) return true;
  // Windows give their drafts for new chats names of their own.
  return selected === null && /^[a-z0-9-]+(?::recovered-[a-z0-9-]+)*$/.test(rest);
}

function isReachableFrom({
  selected,
  stagedChatId,
}: Pick<DraftEntry, "selected" | "stagedChatId">) {
  const hasChat = selected !== null || stagedChatId !== null;
  return ({ path }: { path: string }) =>
    isAbsolutePath(path) || (hasChat && chatAttachment.test(path));
}

/** The drafts of a window as they are stored; fails with a plain sentence. */
export function validateDraftSnapshot(value: unknown): DraftSnapshot {
  const result = storedSchema.safeParse(value);
  if (!result.success) throw new Error(result.error.issues[0]?.message);
  return result.data;
}

/**
 * What can be kept of a draft that a page sends, made of checked fields only; nothing when there is no way to
 * store it. It may still be too long.
 */
export const readSentDraft = (value: unknown): DraftEntry | undefined =>
  sentEntrySchema.safeParse(value).data;

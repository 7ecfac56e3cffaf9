import * as z from "zod/mini";
import {
  type AttachmentItem,
  chatAttachmentSchema,
  type ContextReference,
} from "../../records/attachment.ts";
import type {
  ChatActionOptions,
  ChatChanges,
  ChatOptions,
  RequestAnswer,
  SendOptions,
} from "../../records/chat-input.ts";
import { chatListRowSchema, chatRecordSchema, chatSummarySchema } from "../../records/chat.ts";
import { workbenchEventSchema } from "../../records/events.ts";
import {
  type ContextCandidate,
  type ContextQuery,
  contextCandidateSchema,
  filePreviewSchema,
  linkedFilePreviewSchema,
} from "../../records/files.ts";
import { record } from "../../records/record.ts";
import { pendingRequestSchema } from "../../records/requests.ts";
import { restorePlanSchema } from "../../records/restore-plan.ts";
import {
  chatId,
  id,
  input,
  longText,
  nothing,
  optionalFlag,
  path,
  unchecked,
} from "../arguments.ts";
import { blocking, call, event, local, post } from "../members.ts";

const noFolder = "Choose a project folder that exists.";
const file = { path };

/** Chats, their turns and their files. */
export const chats = {
  list: call("chats:list", [{ archived: optionalFlag }], z.array(chatListRowSchema)),
  /** With all turns, or with the newest ones alone. */
  get: call(
    "chats:get",
    [chatId, { options: z.nullish(input<{ newest?: number }>()) }],
    record({
      chat: chatRecordSchema,
      requests: z.array(pendingRequestSchema),
      /** How many turns the chat has; where `chat` has fewer, it isn't the whole one. */
      turnCount: z.number(),
    }),
  ),
  /** Tells which chat the window shows; its title, notices and unread marks go by it. */
  shown: post("chats:shown", [{ chatId: z.nullable(id) }]),
  create: call("chats:create", [{ options: input<ChatOptions>() }], chatRecordSchema),
  update: call("chats:update", [chatId, { changes: input<ChatChanges>() }], chatSummarySchema),
  /** How many files go with the chat, since they were made in its own folder. */
  ownFiles: call("chats:own-files", [chatId], z.number()),
  /** False when the chat was kept: it was no empty draft, and only such was to go. */
  delete: call(
    "chats:delete",
    [chatId, { options: z.nullish(input<{ onlyEmptyDraft?: boolean }>()) }],
    z.boolean(),
  ),
  /** Whether a message that was sent has arrived. */
  submissionStatus: call(
    "chats:submission-status",
    [chatId, { clientMessageId: id }],
    z.enum(["accepted", "absent"]),
  ),
  /** Answers once the turn has begun. */
  send: call(
    "chats:send",
    [
      chatId,
      { text: longText },
      { attachments: z.nullish(z.array(chatAttachmentSchema)) },
      { model: z.nullish(id) },
      { options: z.optional(input<SendOptions>()) },
    ],
    chatSummarySchema,
  ),
  interrupt: call("chats:interrupt", [chatId], nothing),
  /** Sends a text into the running turn. */
  steer: call("chats:steer", [chatId, { text: longText }], nothing),
  /**
   * Gives the changed or new chat, or what restoring the files would do. "undo" brings back what the last step back
   * has taken, and "redo" takes it again.
   */
  action: call(
    "chats:action",
    [
      chatId,
      { action: z.enum(["compact", "review", "fork", "undo", "redo"], "Unknown chat action.") },
      { options: z.nullish(input<ChatActionOptions>()) },
    ],
    z.union([chatRecordSchema, restorePlanSchema, z.unknown()]),
  ),
  /** Answers an approval or a question. */
  answer: call(
    "chats:answer",
    [{ requestId: id }, { answer: z.nullish(input<RequestAnswer>()) }],
    nothing,
  ),
  /** Opens a new window. */
  openWindow: call("chats:window", [{ chatId: z.nullish(id) }], z.literal(true)),
  /** Without items the user picks files; an empty list attaches nothing. */
  attach: call(
    "chats:attach",
    [chatId, { items: z.optional(z.array(unchecked<AttachmentItem>())) }],
    z.array(chatAttachmentSchema),
    { tracked: true },
  ),
  /** At most 60 paths below the folder. */
  files: call(
    "chats:files",
    [{ folder: z.string(noFolder) }, { query: z.nullish(path) }],
    z.array(z.string()),
  ),
  /** What an @-mention may stand for. A newer question of the same window ends this one. */
  contextCandidates: call(
    "chats:context-candidates",
    [{ input: input<ContextQuery>() }],
    record({ items: z.array(contextCandidateSchema), partial: z.boolean() }),
  ),
  /** Makes the attachment that stands for the chosen candidate. */
  contextReference: call(
    "chats:context-reference",
    [chatId, { candidate: input<ContextCandidate>() }, { reference: input<ContextReference>() }],
    chatAttachmentSchema,
  ),
  /** The local path of a dropped, pasted or picked `File`; "" if it has none. */
  pathForFile: local<(file: object) => string>(),
  hasClipboardImage: blocking("clipboard:has-image", [], z.boolean()),
  /** Gives a data address. */
  image: call("chats:image", [chatId, file, { imageReadId: z.optional(id) }], z.string()),
  /** Gives a `blob:` address, which the page revokes when it needs it no more. */
  media: call("chats:media", [chatId, file], z.string()),
  readFile: call(
    "chats:read-file",
    [
      chatId,
      file,
      { options: z.nullish(input<{ literalPath?: boolean; metadataOnly?: boolean }>()) },
    ],
    filePreviewSchema,
  ),
  readHtmlPreviewLink: call(
    "chats:read-html-preview-link",
    [chatId, { sourcePath: path }, { link: path }],
    linkedFilePreviewSchema,
  ),
  /** Shows the file in the system's file manager. */
  reveal: call("chats:reveal", [chatId, file], z.literal(true)),
  /** Shows a page that an agent made in the user's own browser, which gives it a network. */
  openPage: call("chats:open-page", [chatId, file], nothing),
  /** Null when cancelled. */
  chooseFolder: call("scope:choose", [], z.nullable(z.string())),
  onEvent: event("workbench:event", workbenchEventSchema),
};

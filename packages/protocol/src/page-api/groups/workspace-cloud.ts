import * as z from "zod/mini";
import { chatAttachmentSchema, type PastedContent } from "../../records/attachment.ts";
import { record } from "../../records/record.ts";
import { turnRecordSchema } from "../../records/turn.ts";
import { chatId, id, input, longText, optionalFlag, path, uid } from "../arguments.ts";
import { call, local, post } from "../members.ts";

/** Where the parts of the cloud service answer. Pages are built without addresses. */
export interface CloudServiceAddresses {
  /** Of the workspace service, such as "https://api.example.org". */
  readonly origin: string;
  /** Of the socket that chats are streamed over. */
  readonly streamOrigin: string;
  /** What the host names of stored files end with, the leading dot included. */
  readonly blobHostSuffix: string;
  readonly previewOrigin: string;
  readonly previewSandboxOrigin: string;
  /** Serves the calendars of assistants. */
  readonly calendarHost: string;
}

const tracked = { tracked: true } as const;

const openWindow = call(
  "zundra:workspace-window",
  [uid, { chatId: z.nullish(id) }, { assistant: optionalFlag }],
  z.literal(true),
);

const requestedPath = { requestedPath: z.nullish(path) };

/** Chats of the cloud workspace. The group is there only where a cloud service is configured. */
export const workspaceCloud = {
  service: local<CloudServiceAddresses>(),
  /** A turn of a cloud chat that ran on this device. */
  localTurn: call("zundra:local-turn", [uid, chatId, { turnId: id }], z.nullable(turnRecordSchema)),
  localState: call(
    "zundra:local-chat-state",
    [uid, chatId],
    z.nullable(record({ additionalDirectories: z.array(z.string()) })),
  ),
  /** Attaches a dropped folder, or one that the user picks. */
  pickContextFolder: call(
    "zundra:pick-context-folder",
    [uid, chatId, requestedPath],
    z.array(chatAttachmentSchema),
  ),
  /** Whether this page runs in a window of the program. */
  cloudWindow: local<boolean>(),
  /**
   * Opens the window of an assistant's chat, or brings it forward. The page gives no third
   * argument.
   */
  openAssistant: openWindow,
  /** Tells which chat the window shows. */
  selectedChat: post("zundra:workspace-selection", [
    uid,
    { chatId: z.nullable(id) },
    { title: z.nullish(longText) },
  ]),
  openWindow,
  exportFile: call(
    "zundra:export-file",
    [uid, chatId, { file: path }],
    z.discriminatedUnion("canceled", [
      record({ canceled: z.literal(true) }),
      record({ canceled: z.literal(false), path: z.string() }),
    ]),
    tracked,
  ),
  pickAttachments: call(
    "zundra:pick-attachments",
    [uid, chatId, requestedPath],
    z.array(chatAttachmentSchema),
    tracked,
  ),
  uploadContent: call(
    "zundra:upload-content",
    [uid, chatId, { content: input<PastedContent>() }],
    chatAttachmentSchema,
    tracked,
  ),
  /** Gives a data address. */
  attachmentImage: call("zundra:attachment-image", [uid, chatId, { attachment: path }], z.string()),
  /** Passes a request on to the cloud service, with the account's token. */
  request: call(
    "zundra:workspace-request",
    [
      uid,
      { path },
      { method: id },
      { body: z.optional(z.unknown()) },
      { idempotencyKey: z.nullish(id) },
    ],
    record({ status: z.number(), data: z.unknown() }),
  ),
};

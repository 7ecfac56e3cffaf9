import * as z from "zod/mini";
import { record } from "../../records/record.ts";
import {
  type ShareRecord,
  type ShareSettings,
  shareOptionsSchema,
  shareRecordSchema,
} from "../../records/shares.ts";
import { chatId, id, input } from "../arguments.ts";
import { call } from "../members.ts";

const chooseFormat = "Choose Markdown or JSON.";

/** A chat as a file. */
export const chatExport = {
  info: call(
    "chats:export-info",
    [chatId],
    record({
      title: z.string(),
      attachments: z.array(
        record({ id: z.string(), name: z.string(), kind: z.enum(["file", "image", "folder"]) }),
      ),
    }),
  ),
  /** The user picks the place. */
  save: call(
    "chats:export",
    [
      chatId,
      {
        options: z.object(
          {
            format: z.enum(["markdown", "json"], chooseFormat),
            /** Attachments to copy beside the file. */
            attachmentIds: z.optional(z.array(id)),
          },
          chooseFormat,
        ),
      },
    ],
    z.discriminatedUnion("canceled", [
      record({ canceled: z.literal(true) }),
      record({ canceled: z.literal(false), path: z.string(), attachments: z.number() }),
    ]),
    { tracked: true },
  ),
};

const existingShare = z.nullish(
  z.string("Invalid share link.").check(z.regex(/^[0-9a-f]{32}$/, "Invalid share link.")),
);

/** Public links to a chat. */
export const shares = {
  options: call("chats:share-options", [chatId], shareOptionsSchema),
  /** With an existing link: changes it. The page gives its record; its id alone travels. */
  publish: call(
    "chats:share-publish",
    [
      chatId,
      { settings: input<ShareSettings>() },
      {
        existing: existingShare as unknown as z.ZodMiniType<
          string | null | undefined,
          Pick<ShareRecord, "id"> | null | undefined
        >,
      },
    ],
    shareRecordSchema,
    { tracked: true },
  ),
};

import * as z from "zod/mini";
import { record } from "./record.ts";

/** What an @-mention in a message stands for. */
export const contextReferenceSchema = record({
  kind: z.enum(["file", "folder", "skill", "rule", "conversation", "project", "device"]),
  /** The mention as it stands in the text, "@" included. */
  token: z.string(),
  sourceId: z.optional(z.string()),
  /** A range of lines, counted from 1; both ends or neither. */
  startLine: z.optional(z.number()),
  endLine: z.optional(z.number()),
});
export type ContextReference = z.infer<typeof contextReferenceSchema>;

/** A file, image or folder handed to a chat. */
export const chatAttachmentSchema = record({
  id: z.string(),
  name: z.string(),
  /** An absolute local path, or an address such as `zundra-attachment:…` in a cloud chat. */
  path: z.string(),
  kind: z.enum(["file", "image", "folder"]),
  /** Bytes; 0 for a folder. */
  size: z.number(),
  reference: z.optional(contextReferenceSchema),
  /** Set on the attachments of a restored draft: whether the file is gone. */
  unavailable: z.optional(z.boolean()),
});
export type ChatAttachment = z.infer<typeof chatAttachmentSchema>;

/** What a page hands over to be attached: a path, or content of its own or of the clipboard. */
export type AttachmentItem =
  | string
  | {
      path?: string;
      name?: string;
      mimeType?: string;
      /** With or without "data:…;base64," in front. */
      dataBase64?: string;
      /** A `blob:` address of the page, which must hold until the answer. */
      blobUrl?: string;
      /** A dropped folder as the browser's own handle, in a page without the program. It stays in the page. */
      directory?: object;
      fromClipboard?: boolean;
      /** What was copied beside the content; searched for an image. */
      html?: string;
    };

/** What a page asks to be attached without a file of its own. */
export interface PastedContent {
  name?: string;
  mimeType?: string;
  dataBase64?: string;
  /** Take the image from the clipboard. */
  fromClipboard?: boolean;
}

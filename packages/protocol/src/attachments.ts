import * as z from "zod/mini";
import { casManifest } from "./manifest.ts";
import { contextReferenceSchema } from "./records/attachment.ts";
import {
  boundedMap,
  boundedText,
  httpsUrlSchema,
  portablePathSchema,
  recordIdSchema,
  safeIntegerSchema,
  sha256HexSchema,
} from "./schemas.ts";

const fileSize = safeIntegerSchema.check(z.lte(512 * 1024 * 1024));
const mimeType = /^[a-z0-9][a-z0-9.+-]*\/[a-z0-9][a-z0-9.+-]*$/i;

/** A file that is about to be stored with a chat. */
export const AttachmentFileSpec = z.strictObject({
  id: z.uuid(),
  name: portablePathSchema.check(z.maxLength(240), z.regex(/^[^/]*$/)),
  mimeType: z.string().check(z.maxLength(120), z.regex(mimeType)),
  size: fileSize.check(z.gt(0)),
  sha256: sha256HexSchema,
});
export type AttachmentFileSpec = z.infer<typeof AttachmentFileSpec>;

/** Where files and packs can be fetched, by hash. */
const downloads = boundedMap(sha256HexSchema, httpsUrlSchema, 100_000);

export const AttachmentRecord = z.extend(AttachmentFileSpec, {
  chatId: recordIdSchema,
  workspaceId: recordIdSchema,
  url: httpsUrlSchema,
  /** Set when the attachment is a whole folder. */
  context: z.optional(
    z.strictObject({
      name: boundedText(120, 1),
      manifest: casManifest,
      downloads,
      sourcePackUrls: downloads,
    }),
  ),
});
export type AttachmentRecord = z.infer<typeof AttachmentRecord>;

const line = z.optional(safeIntegerSchema.check(z.gt(0)));

/**
 * A file or folder that stays on its device; others know it by an address that means something
 * there alone.
 */
export const LocalContextAttachment = z.strictObject({
  id: z.string().check(z.regex(/^context-(?:local|ref):[0-9a-f-]{36}$/)),
  name: boundedText(4096, 1),
  kind: z.enum(["image", "file", "folder"]),
  size: fileSize,
  path: z
    .string()
    .check(z.maxLength(4096), z.regex(/^zundra-(?:local-context|context-reference):[ -\uFFFF]+$/)),
  reference: z.optional(
    z.strictObject({
      kind: contextReferenceSchema.shape.kind,
      token: boundedText(4096),
      sourceId: z.optional(boundedText(4096)),
      startLine: line,
      endLine: line,
    }),
  ),
});
export type LocalContextAttachment = z.infer<typeof LocalContextAttachment>;

/** A folder in one document, for a chat whose files stay on another device. Empty folders are left out. */
export const folderInput = z.strictObject({
  format: z.literal(1),
  files: z
    .array(
      z.strictObject({
        path: portablePathSchema,
        /** Base64. */
        data: boundedText(48 * 1024 * 1024),
        sha256: sha256HexSchema,
      }),
    )
    .check(z.maxLength(2000)),
});
export type FolderInput = z.infer<typeof folderInput>;

export function encodeFolderInput(files: FolderInput["files"]): Uint8Array {
  return new TextEncoder().encode(JSON.stringify({ format: 1, files }));
}

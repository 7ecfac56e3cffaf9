import * as z from "zod/mini";
import { record } from "./record.ts";

const file = {
  path: z.string(),
  name: z.string(),
  /** In lower case, with its dot; "" without one. */
  ext: z.string(),
  size: z.number(),
  /** When it was last changed, in milliseconds since 1970; only files of this computer tell. */
  modified: z.optional(z.number()),
};

const folderEntrySchema = record({
  name: z.string(),
  path: z.string(),
  /** "unavailable": shown, but not to be opened. */
  kind: z.enum(["directory", "file", "unavailable"]),
});
export type FolderEntry = z.infer<typeof folderEntrySchema>;

const forms = [
  record({
    kind: z.literal("directory"),
    ...file,
    entries: z.array(folderEntrySchema),
    truncated: z.boolean(),
  }),
  record({ kind: z.literal("binary"), ...file }),
  record({
    kind: z.enum(["image", "audio", "video", "pdf"]),
    ...file,
    /** Left out when only the file's facts were asked for. */
    dataUrl: z.optional(z.string()),
  }),
  record({
    kind: z.literal("text"),
    ...file,
    content: z.string(),
    /** A web page with its own files inside. */
    previewContent: z.optional(z.string()),
    truncated: z.boolean(),
  }),
  record({ kind: z.literal("docx"), ...file, content: z.unknown() }),
  record({
    kind: z.literal("xlsx"),
    ...file,
    sheets: z.array(z.unknown()),
    content: z.unknown(),
  }),
  record({
    kind: z.literal("pptx"),
    ...file,
    slides: z.array(z.unknown()),
    content: z.unknown(),
  }),
] as const;

/** A file as the canvas shows it; `kind` tells its form. */
export const filePreviewSchema = z.discriminatedUnion("kind", forms);
export type FilePreview = z.infer<typeof filePreviewSchema>;

export const linkedFilePreviewSchema = z.intersection(
  filePreviewSchema,
  record({
    /** The part of the link after "#". */
    fragment: z.string(),
  }),
);

/** What an @-mention may stand for. */
export const contextCandidateSchema = record({
  id: z.string(),
  kind: z.enum(["conversation", "project", "device", "skill", "file", "folder", "agent"]),
  label: z.string(),
  detail: z.optional(z.string()),
  path: z.optional(z.string()),
  status: z.optional(z.string()),
});
export type ContextCandidate = z.infer<typeof contextCandidateSchema>;

export const codeSearchResultSchema = record({
  matches: z.array(
    record({
      path: z.string(),
      relativePath: z.string(),
      /** From 1. */
      line: z.number(),
      text: z.string(),
    }),
  ),
  filesSearched: z.number(),
  /** A limit or an error ended the search early. */
  partial: z.boolean(),
});
export type CodeSearchResult = z.infer<typeof codeSearchResultSchema>;

export interface ContextQuery {
  /** What stands after the "@". */
  query: string;
  chatId?: string;
  cwd?: string;
}

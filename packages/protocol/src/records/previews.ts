import * as z from "zod/mini";
import { record } from "./record.ts";

const previewStateFields = {
  /** The folder that is served. */
  root: z.string(),
  status: z.enum(["stopped", "starting", "running", "stopping", "failed"]),
  /** Grows with every change of any preview; an older state is to be ignored. */
  revision: z.number(),
  /** While running. */
  url: z.optional(z.string()),
  /** The same, as it opens to a browser of the program. */
  entry: z.optional(z.string()),
  /** The page reaches nothing but its own server and known libraries. */
  offline: z.optional(z.boolean()),
  /** After a failure: what failed. "exit": the server ended by itself. */
  error: z.optional(z.enum(["start", "stop", "exit"])),
};

/** A local development server of a project. */
export const previewStateSchema = record(previewStateFields);
export type PreviewState = z.infer<typeof previewStateSchema>;

export const previewViewSchema = record({
  ...previewStateFields,
  title: z.string(),
  entryPaths: z.array(z.string()),
  /** Its files as they are, its own development server, or what was built of it. */
  mode: z.enum(["static", "vite", "build"]),
  /** False when the project's own server is not installed. */
  available: z.boolean(),
  /** It is, but not in the folder of the chat. */
  installedOutside: z.optional(z.boolean()),
});
export type PreviewView = z.infer<typeof previewViewSchema>;

/** The previews of a chat's folder, or of a project's. */
export interface PreviewScope {
  chatId?: string;
  projectId?: string;
}

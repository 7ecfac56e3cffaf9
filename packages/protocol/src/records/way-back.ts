import * as z from "zod/mini";
import { record } from "./record.ts";

/** One step that can be taken back, in figures for the notice. */
const backStepSchema = record({
  /** Names the record with what the step took: `chat.back-<id>.json` beside the chat. */
  id: z.string(),
  /** The last turn that the step left where it was; null for none. */
  after: z.nullable(z.string()),
  /** Messages that went with the one that the step was about. */
  laterMessages: z.number(),
  restoredFiles: z.number(),
  /** How files are called that were left as they are. */
  skippedFiles: z.optional(z.array(z.string())),
});
export type BackStep = z.infer<typeof backStepSchema>;

/** What "Undo" and "Redo" lead through, until the user writes on. The last one of each list comes next. */
export const wayBackSchema = record({
  undo: z.array(backStepSchema),
  redo: z.array(backStepSchema),
});
export type WayBack = z.infer<typeof wayBackSchema>;

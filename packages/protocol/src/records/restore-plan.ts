import * as z from "zod/mini";
import { record } from "./record.ts";

const restorePlanFileSchema = record({
  path: z.string(),
  relativePath: z.string(),
  /** What the undone turns did to the file, all in all. */
  kind: z.enum(["add", "update", "delete"]),
  status: z.enum(["already-restored", "clean", "mergeable", "conflict"]),
  /**
   * Why a file in conflict can't go back by itself: nobody knows who changed it, or its earlier content wasn't kept.
   * Without it, it was changed since.
   */
  doubt: z.optional(z.enum(["unnamed", "no-copy"])),
  /**
   * SHA-256 of what the file becomes, of what the turns left, and of what is there now; null for no
   * file.
   */
  targetHash: z.nullable(z.string()),
  expectedCurrentHash: z.nullable(z.string()),
  diskHash: z.nullable(z.string()),
  targetMode: z.optional(z.number()),
  reverseDiffs: z.optional(z.array(z.string())),
  /** Another chat that has written the file since. */
  modifiedByChatId: z.optional(z.string()),
  modifiedByChatTitle: z.optional(z.string()),
});
export type RestorePlanFile = z.infer<typeof restorePlanFileSchema>;

/** What undoing a turn and all after it would do to the files. */
export const restorePlanSchema = record({
  chatId: z.string(),
  turnId: z.string(),
  totalFiles: z.number(),
  restorableCount: z.number(),
  alreadyRestoredCount: z.number(),
  cleanCount: z.number(),
  mergeableCount: z.number(),
  conflictCount: z.number(),
  hasConflicts: z.boolean(),
  /** Another chat of the same folder that is at work. */
  busyConflictChatId: z.optional(z.string()),
  busyConflictChatTitle: z.optional(z.string()),
  files: z.array(restorePlanFileSchema),
});
export type RestorePlan = z.infer<typeof restorePlanSchema>;

/** Of a turn that has changed no files. */
export const emptyRestorePlan = (chatId: string, turnId: string): RestorePlan => ({
  chatId,
  turnId,
  totalFiles: 0,
  restorableCount: 0,
  alreadyRestoredCount: 0,
  cleanCount: 0,
  mergeableCount: 0,
  conflictCount: 0,
  hasConflicts: false,
  files: [],
});

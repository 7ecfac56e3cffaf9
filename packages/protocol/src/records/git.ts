import * as z from "zod/mini";
import { projectRecordSchema } from "./projects.ts";
import { record } from "./record.ts";

const worktreeSchema = record({
  cwd: z.string(),
  branch: z.nullable(z.string()),
  detached: z.boolean(),
  locked: z.boolean(),
  prunable: z.boolean(),
});
export type Worktree = z.infer<typeof worktreeSchema>;

/** The branches of a folder, and which one it shows. */
export const branchSelectionSchema = record({
  /** False for a folder outside any repository. */
  repository: z.boolean(),
  /** A branch, or a short commit id when detached. */
  current: z.nullable(z.string()),
  detached: z.boolean(),
  branches: z.array(z.string()),
  worktrees: z.optional(z.array(worktreeSchema)),
  /**
   * After a switch: the folder that shows the branch now, and its project when it is another one.
   */
  cwd: z.optional(z.string()),
  project: z.optional(projectRecordSchema),
});
export type BranchSelection = z.infer<typeof branchSelectionSchema>;

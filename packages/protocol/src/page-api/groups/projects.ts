import * as z from "zod/mini";
import { branchSelectionSchema } from "../../records/git.ts";
import { type PreviewScope, previewViewSchema } from "../../records/previews.ts";
import { projectRecordSchema } from "../../records/projects.ts";
import { record } from "../../records/record.ts";
import { chatId, id, input, nothing, path, unchecked } from "../arguments.ts";
import { call } from "../members.ts";

const projectId = { projectId: id };
const noFolder = "Choose a project folder that exists.";
const folder = { folder: z.string(noFolder).check(z.maxLength(32_768, noFolder)) };

/** The sidebar's projects. */
export const projects = {
  /** Archived and removed ones too. */
  list: call("projects:list", [], z.array(projectRecordSchema)),
  add: call("projects:add", [{ folder: path }], projectRecordSchema),
  rename: call("projects:rename", [projectId, { name: path }], projectRecordSchema),
  /** False when there was nothing to remove; so with `archive`. */
  remove: call("projects:remove", [projectId], z.boolean()),
  archive: call("projects:archive", [projectId, { archived: unchecked<boolean>() }], z.boolean()),
  /** False when the chat already belongs to the project. */
  addChat: call("projects:add-chat", [chatId, projectId], z.boolean()),
  /** What deleting the project would delete, for the user to agree. */
  deleteInfo: call(
    "projects:delete-info",
    [projectId],
    record({
      id: z.string(),
      name: z.string(),
      cwd: z.string(),
      chatIds: z.array(z.string()),
      hasActiveChats: z.boolean(),
      archived: z.boolean(),
    }),
  ),
  /** Takes what the user agreed to; refuses when it is no longer so. */
  delete: call(
    "projects:delete",
    [projectId, { reviewedChatIds: z.array(id) }, { reviewedArchived: z.nullish(z.boolean()) }],
    nothing,
  ),
  /** Shows the folder in the system's file manager. */
  reveal: call("projects:reveal", [folder], z.literal(true)),
};

const scope = { scope: input<PreviewScope>() };
const root = { root: path };

/** Local development servers. */
export const projectPreviews = {
  /** `paths`: files that tell where to look for something to serve. */
  list: call(
    "project-preview:list",
    [scope, { paths: z.nullish(z.array(path)) }],
    z.array(previewViewSchema),
  ),
  /** Answers at once; how it ends arrives as chat events. */
  action: call(
    "project-preview:action",
    [scope, root, { action: z.enum(["show", "start", "restart", "stop"]) }],
    previewViewSchema,
  ),
  openBrowser: call("project-preview:browser", [scope, root], nothing),
  openFolder: call("project-preview:folder", [scope, root], nothing),
};

/** Branches of a chat's or project's folder. */
export const git = {
  branches: call("git:branches", [{ folder: path }], branchSelectionSchema),
  switch: call("git:switch", [{ folder: path }, { branch: path }], branchSelectionSchema, {
    tracked: true,
  }),
  createWorktree: call(
    "git:create-worktree",
    [{ folder: path }, { branch: path }],
    branchSelectionSchema,
    { tracked: true },
  ),
};

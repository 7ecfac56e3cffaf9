import type { SystemServices } from "@zundra/shell/desktop-shell";
import type { WorkingFolders } from "../workbench/projects/working-folders.ts";
import { folderFiles } from "../workbench/projects/folder-files.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { ChatOwners } from "./chat-owners.ts";
import type { Handlers, HandlersOf } from "./handlers.ts";

export interface ProjectOperationsOptions {
  projects: Workbench["projects"];
  folders: WorkingFolders;
  owners: ChatOwners;
  system: Pick<SystemServices, "openPath">;
  /** A folder has a new worktree beside it. */
  worktreeMade: (folder: string, worktree: string) => void;
}

/** Projects, and the folders and branches in which chats work. */
export function projectOperations(
  options: ProjectOperationsOptions,
): HandlersOf<"projects" | "git"> & Handlers<"chats:files"> {
  const { projects, folders, owners, system, worktreeMade } = options;
  return {
    "projects:list": () => projects.list(),
    "projects:add": (_page, folder) => projects.add(folder),
    "projects:rename": (_page, id, name) => projects.rename(id, name),
    "projects:remove": (_page, id) => projects.remove(id),
    "projects:archive": (_page, id, archived) => projects.archive(id, archived),
    "projects:add-chat": (_page, chatId, projectId) => projects.addChat(chatId, projectId),
    "projects:delete-info": (_page, id) => projects.deleteInfo(id),
    "projects:delete": ({ window }, id, chatIds, archived) =>
      projects.delete(id, {
        chatIds,
        archived: archived ?? false,
        check: ({ id: chatId }) =>
          owners.checkDeletion(chatId, window, "[zundra:project-delete-draft]"),
      }),
    async "projects:reveal"(_page, folder) {
      const problem = await system.openPath(folders.workspaceRoot(folder));
      if (problem) throw new Error(problem);
      return true as const;
    },
    "git:branches": (_page, folder) => folders.branches(folder),
    "git:switch": (_page, folder, branch) => folders.switchBranch(folder, branch),
    async "git:create-worktree"(page, folder, branch) {
      const selection = await folders.createWorktree(folder, branch);
      page.checkAccount();
      if (selection.cwd) worktreeMade(folder, selection.cwd);
      return selection;
    },
    "chats:files": (_page, folder, query) =>
      folderFiles(folders.workspaceRoot(folder), query ?? ""),
  };
}

import { ProjectStore } from "../projects/project-store.ts";
import { Projects } from "../projects/projects.ts";
import { WorkingFolders } from "../projects/working-folders.ts";
import type { Family } from "./family.ts";

export const projectFamily: Family<"projects" | "projectStore" | "folders"> = {
  make: {
    projectStore: ({ options }) => new ProjectStore(options.root),
    projects: ({ projectStore, store, chats, reports, emit }) =>
      new Projects({ store: projectStore, chatStore: store, chats, reports, emit }),
    folders: ({ options, workspaceDirectory, store, projects }) =>
      new WorkingFolders({
        root: options.root,
        workspaceDirectory,
        chats: () => store.summaries(true),
        projects: () => projects.list().filter(({ state }) => state !== "removed"),
        addProject: (folder, name) => projects.add(folder, name),
      }),
  },
};

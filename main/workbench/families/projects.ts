import { ProjectStore } from "../projects/project-store.ts";
import { Projects } from "../projects/projects.ts";
import { WorkingFolders } from "../projects/working-folders.ts";
import type { Family } from "./family.ts";

export const projectFamily: Family<"projects" | "projectStore" | "folders"> = {
  make: {
    projectStore: ({ options }) => new ProjectStore(options.root, options.onProblem),
    projects: ({ projectStore, store, chats, turns: { isBusy }, reports, emit }) =>
      new Projects({ store: projectStore, chatStore: store, chats, isBusy, reports, emit }),
    folders: ({ options, workspaceDirectory, store, turns, projects }) =>
      new WorkingFolders({
        root: options.root,
        workspaceDirectory,
        chats: () => store.summaries(true),
        isBusy: turns.isBusy,
        projects: () => projects.list().filter(({ state }) => state !== "removed"),
        sharedFolders: options.sharedFolders,
        addProject: (folder, name) => projects.add(folder, name),
      }),
  },
};

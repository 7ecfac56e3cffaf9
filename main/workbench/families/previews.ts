import { ChatPreviews } from "../projects/previews/chat-previews.ts";
import { startPreviewWith } from "../projects/previews/leases.ts";
import { ProjectPreviews } from "../projects/previews/previews.ts";
import type { Family } from "./family.ts";

export const previewFamily: Family<"previews" | "previewServers"> = {
  make: {
    previewServers: ({ options: { pageOrigins = [] }, emit }) =>
      new ProjectPreviews({
        start: startPreviewWith({ framedBy: pageOrigins }),
        onChange: (state) => emit({ type: "project-preview", state }),
      }),
    previews: ({ options, previewServers, store, projectStore, emit }) =>
      new ChatPreviews({
        previews: previewServers,
        chat: (chatId) => store.summary(chatId),
        project: (projectId) => projectStore.get(projectId),
        chats: () => store.summaries(true),
        projects: () => projectStore.list(true),
        mountedFolder: options.mountedFolder,
        sharedFolders: options.sharedFolders,
        emit,
      }),
  },
  join({ events, ending, previews, previewServers }) {
    events.on("event", ({ type }) => {
      const isGone = type === "chat-deleted" || type === "projects-updated";
      if (isGone) previews.releaseUnscopedProjectPreviews();
    });
    ending.add({
      hold: () => previews.hold(),
      resume: () => previews.resume(),
      stop: () => previewServers.stopAll(),
    });
  },
};

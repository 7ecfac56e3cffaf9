import { isZundraChat } from "../contracts/chat-routing.ts";
import { ChatFiles } from "../files/chat-files.ts";
import type { Family } from "./family.ts";

export const fileFamily: Family<"files"> = {
  make: {
    files: (all) =>
      new ChatFiles({
        root: all.options.root,
        store: all.store,
        projects: () => all.projectStore.list(true),
        skills: all.extensions.effectiveSharedSkills,
        forgetLoaded: all.agents.forgetLoaded,
        workspaceRoot: (path) => all.folders.workspaceRoot(path),
        mountedFolder: all.options.mountedFolder,
        isOnEngine: (chat) => isZundraChat(chat, all.options.ownEngine?.isSupported),
      }),
  },
};

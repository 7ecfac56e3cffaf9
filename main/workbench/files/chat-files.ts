import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { ChatStore } from "../chats/chat-store.ts";
import type { RuntimeSkill } from "../contracts/runtime-contract.ts";
import { hasReadSkillFile } from "../extensions/skill-reads.ts";
import { Attachments } from "./attachments.ts";
import { ChatScope } from "./chat-scope.ts";
import { Previews } from "./previews.ts";
import { References } from "./references.ts";

export interface ChatFilesOptions {
  root: string;
  store: ChatStore;
  /** All of them, removed ones too. */
  projects: () => readonly ProjectRecord[];
  skills: () => readonly RuntimeSkill[];
  forgetLoaded: (chatId: string) => void;
  /** Admits a folder that a page names. */
  workspaceRoot: (path: string) => string;
  /** Where a chat of the cloud works on this computer. */
  mountedFolder?: ((chatId: string) => string | undefined) | undefined;
  /** Our own engine works on the chat. */
  isOnEngine?: ((chat: ChatRecord) => boolean) | undefined;
}

/** The files of chats: which belong to one, what messages carry, and how they are shown. */
export class ChatFiles {
  readonly scope: ChatScope;
  readonly attachments: Attachments;
  readonly references: References;
  readonly previews: Previews;

  constructor(options: ChatFilesOptions) {
    const {
      root,
      store,
      projects,
      skills,
      forgetLoaded,
      workspaceRoot,
      isOnEngine,
      mountedFolder,
    } = options;
    const scope = (this.scope = new ChatScope({ root, store, mountedFolder }));
    const attachments = (this.attachments = new Attachments({
      store,
      scope,
      skills,
      forgetLoaded,
      isOnEngine,
    }));
    this.references = new References({
      store,
      scope,
      attachments,
      projects,
      skills,
      workspaceRoot,
    });
    this.previews = new Previews({
      store,
      scope,
      skills,
      hasReadSkillFile: (chat, path) => hasReadSkillFile(chat, root, path),
    });
  }
}

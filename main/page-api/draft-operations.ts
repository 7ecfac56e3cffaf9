import { draftNotSaved } from "@zundra/protocol/page-api/build-page-api";
import type { HandlersOf } from "./handlers.ts";
import type { WindowDrafts } from "./window-drafts.ts";

export function draftOperations(drafts: WindowDrafts): HandlersOf<"drafts"> {
  return {
    async "drafts:load"({ window, checkAccount }) {
      const loaded = await drafts.load(window);
      checkAccount();
      return loaded;
    },
    "drafts:list": () => drafts.list(),
    async "drafts:save"({ window }, changes) {
      try {
        return { saved: true, problems: await drafts.save(window, changes) };
      } catch (error) {
        console.error("A draft was not saved:", error);
        return { saved: false, error: draftNotSaved };
      }
    },
    "drafts:left": (_page, chatId) => drafts.left(chatId),
    "drafts:taken"(_page, owner, key) {
      drafts.taken(owner, key);
      return true;
    },
    async "drafts:open"(_page, owner, key) {
      await drafts.open(owner, key);
      return true as const;
    },
  };
}

import type { Handlers } from "./register.ts";
import type { WindowDrafts } from "./window-drafts.ts";

export function draftOperations(
  drafts: WindowDrafts,
): Handlers<"drafts:load" | "drafts:list" | "drafts:save" | "drafts:open"> {
  return {
    "drafts:load": ({ window }) => drafts.load(window),
    "drafts:list": () => drafts.list(),
    "drafts:save"({ window }, snapshot) {
      drafts.save(window, snapshot);
      return { saved: true };
    },
    async "drafts:open"(_page, owner, key) {
      await drafts.open(owner, key);
      return true as const;
    },
  };
}

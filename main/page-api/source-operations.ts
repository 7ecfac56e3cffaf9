import type { ChatStore } from "../workbench/chats/chat-store.ts";
import { resolveSearchReferences, SourceTitles } from "../workbench/chats/source-references.ts";
import type { Handlers } from "./handlers.ts";

/** What the web pages are called that an answer names, and where its links lead. */
export function sourceOperations(
  store: Pick<ChatStore, "open" | "summary">,
): Handlers<"browser:resolve-sources" | "browser:source-titles"> {
  const titles = new SourceTitles();
  return {
    "browser:resolve-sources": (_page, addresses) => resolveSearchReferences(addresses),
    async "browser:source-titles"(_page, chatId, addresses) {
      const turns = store.summary(chatId) ? (await store.open(chatId)).turns : [];
      return titles.resolveSourceTitles(addresses, turns);
    },
  };
}

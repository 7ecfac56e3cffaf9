import { searchCode } from "../workbench/files/code-search.ts";
import { textStart } from "@zundra/protocol/values";
import type { OpenWindow, OpenWindows } from "../open-windows.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { WorkspaceSearch } from "../workbench/chats/search/workspace-search.ts";
import type { FindChat } from "../workbench/chat-place.ts";
import type { Handlers } from "./handlers.ts";
import { WindowQueries } from "./window-queries.ts";

const longestSideId = 128;
const noSearch = "Sign in to search your workspace.";

export interface ConversationOperationsOptions {
  workbench: Workbench;
  windows: OpenWindows;
  search: WorkspaceSearch;
  /** Where a chat of the cloud works on this computer. */
  mountedFolder: (chatId: string) => string | undefined;
  findChat: FindChat;
}

type ConversationChannel =
  | "code-search:query"
  | "workspace:search"
  | "agent-tasks:background"
  | "agent-tasks:action"
  | "agent-tasks:refresh"
  | "chats:side-question"
  | "chats:cancel-side-question";

/** What is asked beside a chat's turns. */
export function conversationOperations(
  options: ConversationOperationsOptions,
): Handlers<ConversationChannel> {
  const { workbench, windows, search, mountedFolder, findChat } = options;
  const { store, sideQuestions } = workbench;
  const codeSearches = new WindowQueries(windows);
  const searches = new WindowQueries(windows);
  /** By chat and side chat: who asked, and what ends it. */
  const asked = new Map<string, { window: OpenWindow; controller: AbortController }>();
  const abort = (isMeant: (key: string, window: OpenWindow) => boolean) => {
    for (const [key, { window, controller }] of asked) {
      if (isMeant(key, window)) controller.abort();
    }
  };
  windows.onClosed((closed) => abort((_key, window) => window === closed));

  return {
    async "code-search:query"({ window }, chatId, query, isExpression) {
      const { cwd = mountedFolder(chatId), additionalDirectories = [] } =
        store.summary(chatId) ?? {};
      if (!cwd) throw new Error("Choose an authorized local project first.");
      const folders = [cwd, ...additionalDirectories];
      return codeSearches.run(window, (signal) => searchCode(folders, query, isExpression, signal));
    },
    "workspace:search": (page, query, filter) =>
      searches.run(page.window, async (signal) => {
        const reply = await search.query(query, filter ?? {}, signal, (first) => {
          page.checkAccount(noSearch);
          windows.send([page.window], "workspace:search-results", { query, reply: first });
        });
        page.checkAccount(noSearch);
        return reply;
      }),
    async "agent-tasks:background"(_page, name, taskId, action) {
      const { workbench: owner, chatId } = await findChat(name);
      return owner.tasks.background(chatId, taskId, action);
    },
    async "agent-tasks:action"(_page, name, workerId, action, message) {
      const { workbench: owner, chatId } = await findChat(name);
      await owner.tasks.act(chatId, workerId, action, message ?? undefined);
    },
    async "agent-tasks:refresh"(_page, name) {
      const { workbench: owner, chatId } = await findChat(name);
      await owner.tasks.refresh(chatId);
    },
    async "chats:side-question"({ window }, chatId, question, history, givenId) {
      const sideQuestionId = textStart(givenId?.trim() ?? "", longestSideId) || undefined;
      const key = keyOf(chatId, sideQuestionId);
      if (asked.has(key)) throw new Error("This side chat is already running.");
      const controller = new AbortController();
      asked.set(key, { window, controller });
      try {
        return await sideQuestions.sideQuestion(chatId, question, {
          signal: controller.signal,
          history: history ?? [],
          sideQuestionId,
          onEvent: (event) =>
            windows.send([window], "chats:side-question-event", {
              chatId,
              ...(sideQuestionId && { sideQuestionId }),
              ...event,
            }),
        });
      } finally {
        asked.delete(key);
      }
    },
    "chats:cancel-side-question"({ window }, chatId, givenId) {
      const sideQuestionId = textStart(givenId?.trim() ?? "", longestSideId) || undefined;
      const key = keyOf(chatId, sideQuestionId);
      const isMeant = (other: string) =>
        other === key || (!sideQuestionId && other.startsWith(`${chatId}:`));
      abort((other, owner) => owner === window && isMeant(other));
      // Whoever asks to end it need not wait until it has ended.
      void sideQuestions.cancelSideQuestion(chatId, sideQuestionId);
    },
  };
}

const keyOf = (chatId: string, sideQuestionId: string | undefined) =>
  sideQuestionId ? `${chatId}:${sideQuestionId}` : chatId;

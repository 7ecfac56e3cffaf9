import type { ChatChanges } from "@zundra/protocol/records/chat-input";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { isActiveWindow, type OpenWindow, type OpenWindows } from "../open-windows.ts";
import { ChatBusyError } from "../workbench/turns/chat-busy-error.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { ChatOwners } from "./chat-owners.ts";
import type { Handlers } from "./handlers.ts";

export interface ChatOperationsOptions {
  workbench: Workbench;
  windows: OpenWindows;
  owners: ChatOwners;
  /** Whether a saved draft belongs to the chat. */
  hasDraft: (chatId: string) => boolean;
  openWindow: (chatId: string | undefined) => Promise<unknown>;
}

type ChatChannel =
  | "chats:list"
  | "chats:get"
  | "chats:create"
  | "chats:update"
  | "chats:own-files"
  | "chats:delete"
  | "chats:submission-status"
  | "chats:send"
  | "chats:interrupt"
  | "chats:steer"
  | "chats:action"
  | "chats:answer"
  | "chats:window";

export function chatOperations(options: ChatOperationsOptions): Handlers<ChatChannel> {
  const { workbench, windows, owners, hasDraft, openWindow } = options;
  const { chats, settings, turns, queue, steering, requests, actions } = workbench;
  const summaryOf = (chatId: string) => chats.summary(chatId);
  const isInUse = (chatId: string) =>
    owners.has(chatId) || hasDraft(chatId) || windows.showing(chatId).length > 0;

  return {
    "chats:list": (_page, archived) =>
      chats.list(archived).map((row) => ({
        ...withoutBulk(row),
        hasSavedDraft: owners.has(row.id) || hasDraft(row.id),
      })),
    async "chats:get"(_page, chatId, part) {
      const chat = await chats.open(chatId);
      const shown: ChatRecord = {
        ...chat,
        ...summaryOf(chatId),
        turns: newestTurns(chat, part?.newest),
      };
      return { chat: shown, requests: requests.pending(chatId), turnCount: chat.turns.length };
    },
    "chats:create"({ window }, input) {
      const chat = chats.create(input);
      owners.created(chat.id, window);
      return chat;
    },
    async "chats:update"({ window }, chatId, changes) {
      const wanted = withoutRead(changes, window);
      if (Object.keys(wanted).length > 0) await settings.update(chatId, wanted);
      return summaryOf(chatId);
    },
    "chats:own-files": (_page, chatId) => chats.ownFiles(chatId),
    async "chats:delete"({ window }, chatId, condition) {
      const onlyEmptyDraft = condition?.onlyEmptyDraft === true;
      if (onlyEmptyDraft && isInUse(chatId)) return false;
      owners.checkDeletion(chatId, window);
      return chats.delete(chatId, { onlyEmptyDraft });
    },
    "chats:submission-status": async (_page, chatId, messageId) =>
      queue.has(chatId, messageId) ? "accepted" : turns.submissionStatus(chatId, messageId),
    async "chats:send"(_page, chatId, text, attachments, model, sending = {}) {
      const message = { text, attachments: attachments ?? [] };
      const { clientMessageId, displayText, ...special } = sending;
      try {
        await turns.send(chatId, { ...sending, ...message, model: model ?? undefined });
      } catch (error) {
        // The next turn began while the page still believed that the chat was free.
        const canWait = clientMessageId && !model && Object.keys(special).length === 0;
        if (!(error instanceof ChatBusyError) || !canWait) throw error;
        queue.enqueueForDelivery({ ...message, chatId, clientMessageId, displayText });
      }
      return summaryOf(chatId);
    },
    "chats:interrupt": (_page, chatId) => steering.interrupt(chatId),
    "chats:steer": (_page, chatId, text) => steering.steer(chatId, text),
    "chats:action"(_page, chatId, action, input) {
      if (action === "compact") return actions.compact(chatId);
      if (action === "review") return actions.review(chatId);
      if (action === "undo" || action === "redo") return actions.bringBack(chatId, action);
      return actions.fork(chatId, input ?? {});
    },
    "chats:answer": (_page, requestId, answer) => requests.answer(requestId, answer ?? {}),
    async "chats:window"(_page, chatId) {
      await openWindow(chatId ? summaryOf(chatId).id : undefined);
      return true as const;
    },
  };
}

/** Rows of thousands of chats carry nothing that only an open chat needs. */
function withoutBulk<Row extends ChatSummary>(row: Row): Row {
  const { agentCommands: _commands, agentThreads: _threads, everySession: _all, ...rest } = row;
  return rest as Row;
}

function newestTurns({ turns }: ChatRecord, newest: number | undefined) {
  return newest === undefined ? turns : turns.slice(Math.max(0, turns.length - newest));
}

/** A window that nobody looks at has read nothing. */
function withoutRead(changes: ChatChanges, { window }: OpenWindow): ChatChanges {
  if (changes.unread !== false || isActiveWindow(window)) return changes;
  const { unread: _read, ...rest } = changes;
  return rest;
}

import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { isRecord } from "@zundra/protocol/values";
import { DamagedFileError } from "@zundra/system/damaged-file";
import type { ChatFolders } from "../chat-folders.ts";
import { summarize } from "../chat-summary.ts";
import { isChat } from "./stored-chat.ts";
import type { ChatIndex, SavedIndex } from "./chat-index.ts";

interface Sources {
  index: ChatIndex;
  folders: ChatFolders;
  onProblem: (error: unknown) => void;
}

export interface FoundChats {
  /** Without the chats that were being deleted. */
  summaries: ChatSummary[];
  /** The whole chats of an index of the old form. They have no files of their own yet. */
  old?: ChatRecord[];
  /** Chats that were deleted, but whose files may still be there. */
  deleted: string[];
  /** Chats that may have changes which aren't in their files yet. */
  changed: Set<string>;
}

const chatId = /^[0-9a-f-]{36}$/;

/**
 * Finds all chats without reading them. What is damaged in the index is taken from the chats themselves.
 */
export function findChats(sources: Sources): FoundChats {
  const { index, folders, onProblem } = sources;
  const saved = index.read();
  if (saved.version === 1) {
    const copy = index.keepOldForm();
    const old = saved.rows.flatMap((row) => readOldRow(row, copy, onProblem));
    return { summaries: [], old, deleted: [], changed: new Set() };
  }
  const { names, deleted } = folders.list();
  const isGone = new Set<unknown>(deleted);
  const rows = saved.rows.filter((row) => !isRecord(row) || !isGone.has(row.id));
  const listed = rows.flatMap((row) => readRow(row, names, saved, sources) ?? []);
  if (listed.length < rows.length) index.setAside();
  const known = new Set([...deleted, ...listed.map(({ id }) => id)]);
  const missing = [...names].filter((name) => chatId.test(name) && !known.has(name));
  const found = missing.flatMap((id) => summaryFromFile(id, sources) ?? []);
  if (found.length > 0) index.markWrong();
  const foundIds = found.map(({ id }) => id);
  const changedIds = foundIds.filter((id) => folders.filesOf(id).newerSize > 0);
  const changed = new Set([...saved.changed, ...changedIds]);
  return { summaries: [...listed, ...found], deleted, changed };
}

/** Once the index held whole chats. */
function readOldRow(row: unknown, copy: string, onProblem: Sources["onProblem"]): ChatRecord[] {
  if (!isRecord(row) || typeof row.id !== "string" || !chatId.test(row.id)) return [];
  if (isChat(row)) return [atRest(row)];
  onProblem(new DamagedFileError(`The old chat ${row.id}`, copy, undefined));
  return [];
}

function readRow(
  row: unknown,
  names: ReadonlySet<string>,
  { changed }: SavedIndex,
  sources: Sources,
): ChatSummary | undefined {
  const id = isRecord(row) ? row.id : undefined;
  // A damaged id leads to no chat. The chat that it belongs to is found by its folder.
  if (typeof id !== "string" || !chatId.test(id) || !names.has(id)) return undefined;
  const newest = changed.has(id) ? newestSummary(id, sources) : undefined;
  const summary = newest ?? row;
  if (isComplete(summary)) return atRest(summary);
  return summaryFromFile(id, sources);
}

/** Where what is newer than the chat's file can't be read, the row is the newest that is known. */
function newestSummary(id: string, { folders, onProblem }: Sources): ChatSummary | undefined {
  try {
    return folders.filesOf(id).newestSummary();
  } catch (error) {
    onProblem(error);
    return undefined;
  }
}

function summaryFromFile(id: string, { folders, onProblem }: Sources): ChatSummary | undefined {
  const files = folders.filesOf(id);
  files.clear();
  // It was never finished, or was deleted and leaves its attachments to chats that were copied from it.
  if (!files.exist) return undefined;
  try {
    return atRest(summarize(files.readAtOnce()));
  } catch (error) {
    onProblem(error);
    return undefined;
  }
}

/** Nothing runs at a start, whatever was going on when the program ended. */
function atRest<Chat extends Pick<ChatRecord, "status">>(chat: Chat): Chat {
  if (chat.status === "running" || chat.status === "waiting") chat.status = "idle";
  return chat;
}

/** Whether the row has what every list needs. */
function isComplete(row: unknown): row is ChatSummary {
  const { title, createdAt, updatedAt, archived, turnCount } = row as Partial<ChatSummary>;
  return (
    typeof title === "string" &&
    typeof createdAt === "string" &&
    typeof updatedAt === "string" &&
    typeof archived === "boolean" &&
    typeof turnCount === "number"
  );
}

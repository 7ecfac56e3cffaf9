import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { isRecord } from "@zundra/protocol/values";
import type { ChatFiles } from "./chat-files.ts";
import type { ChatIndex } from "./chat-index.ts";
import { HeldChat, summarize } from "./held-chat.ts";

interface Sources {
  index: ChatIndex;
  files: ChatFiles;
  /** Brings the turns that an old index holds into today's form. */
  normalize: (chat: ChatRecord) => void;
  onProblem: (error: unknown) => void;
}

/** The chats that the index lists. No file is changed, but damaged and old ones get a copy. */
export function readHeldChats(sources: Sources): { chats: HeldChat[]; isOldForm: boolean } {
  const { index, onProblem } = sources;
  const saved = index.read();
  if (!saved) return { chats: [], isOldForm: false };
  const isOldForm = saved.version === 1;
  const readRow = isOldForm ? readOldRow : readCurrentRow;
  const chats = saved.rows.flatMap((row) => (hasChatId(row) ? (readRow(row, sources) ?? []) : []));
  if (isOldForm) {
    index.keepCopy("v1.backup");
  } else if (chats.length < saved.rows.length) {
    index.keepCopy("damaged");
    onProblem(new Error("Some chats are missing from the damaged list, of which a copy was kept."));
  }
  return { chats, isOldForm };
}

/** Once the index held whole chats. */
function readOldRow(row: { id: string }, { files, normalize }: Sources): HeldChat {
  const record = atRest(files.check(row.id, row));
  normalize(record);
  return HeldChat.fromRecord(record);
}

function readCurrentRow(row: { id: string }, sources: Sources): HeldChat | undefined {
  const isCurrent = isComplete(row) && !sources.index.isNoted(row.id);
  const summary = isCurrent ? row : (summaryFromFile(row.id, sources) ?? { turnCount: 0, ...row });
  return isComplete(summary) ? HeldChat.fromSummary(atRest(summary)) : undefined;
}

function summaryFromFile(id: string, { files, onProblem }: Sources): ChatSummary | undefined {
  try {
    return summarize(files.read(id));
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

function hasChatId(row: unknown): row is { id: string } {
  return isRecord(row) && typeof row.id === "string" && /^[0-9a-f-]{36}$/.test(row.id);
}

/** Whether the row has what every list needs. */
function isComplete(row: object): row is ChatSummary {
  const { title, createdAt, updatedAt, archived, turnCount } = row as Partial<ChatSummary>;
  return (
    typeof title === "string" &&
    typeof createdAt === "string" &&
    typeof updatedAt === "string" &&
    typeof archived === "boolean" &&
    typeof turnCount === "number"
  );
}

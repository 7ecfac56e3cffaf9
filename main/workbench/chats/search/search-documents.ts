import {
  deliveredFiles,
  makeDocument,
  type SearchDocument,
  withoutLocalLinks,
} from "@zundra/protocol/chat-search/search-documents";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { activityText } from "@zundra/protocol/turn-text";
import type { PausingWork } from "@zundra/system/steps";
import { sourceTextForTurn } from "../source-references.ts";

/** The messages of a chat and the files that came with them; nothing of tools, reasoning or engine state. */
export function* documentsOf(chat: ChatRecord): PausingWork<SearchDocument[]> {
  const fileNames = new Set<string>();
  const isNewFile = ({ name }: SearchDocument) => {
    const isNew = !fileNames.has(name);
    fileNames.add(name);
    return isNew;
  };
  const documents: SearchDocument[] = [];
  // The chat may be open, and change between two turns.
  const turns = [...chat.turns];
  for (const turn of turns) {
    for (const document of documentsOfTurn(chat, turn)) {
      if (document.result.kind === "message" || isNewFile(document)) documents.push(document);
    }
    yield;
  }
  return documents;
}

function documentsOfTurn(chat: ChatRecord, turn: TurnRecord): SearchDocument[] {
  const showText = sourceTextForTurn(turn.items);
  return turn.items.flatMap((item, index) => {
    const isUser = item.type === "userMessage";
    if (!isUser && item.type !== "agentMessage") return [];
    const visible = activityText(item);
    const text = withoutLocalLinks(isUser ? visible : showText(visible));
    const id = `${chat.id}:${turn.id}:${index}`;
    const base = { ...describeChat(chat), turnId: turn.id };
    const role = isUser ? "user" : "assistant";
    const message = { ...base, id, kind: "message", role, title: chat.title, snippet: "" } as const;
    const files = isUser
      ? attachedNames(item)
      : deliveredFiles(visible).map((name, number) => ({ name, place: `deliverable:${number}` }));
    return [
      ...(text ? [makeDocument(message, text)] : []),
      ...files.map(({ name, place }) =>
        makeDocument(
          { ...base, id: `${id}:${place}`, kind: "attachment", title: name, snippet: chat.title },
          name,
          name,
        ),
      ),
    ];
  });
}

function describeChat(chat: ChatRecord) {
  const { id: chatId, title: chatTitle, cwd, scope, agent = "zundra", archived, updatedAt } = chat;
  return { chatId, chatTitle, cwd, scope, agent, archived, updatedAt };
}

interface NamedFile {
  name: string;
  /** Tells it from the message's other files. */
  place: string;
}

function attachedNames(item: TurnItem): NamedFile[] {
  const attachments: { name?: unknown }[] = Array.isArray(item.attachments) ? item.attachments : [];
  return attachments.flatMap(({ name }, index) =>
    typeof name === "string" && name.trim() ? { name: name.trim(), place: `file:${index}` } : [],
  );
}

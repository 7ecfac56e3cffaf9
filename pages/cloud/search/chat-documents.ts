import {
  deliveredFiles,
  fileNameOfPath,
  fold,
  makeDocument,
  type SearchDocument,
  withoutLocalLinks,
} from "@zundra/protocol/chat-search/search-documents";
import type { SearchResult } from "@zundra/protocol/records/search";
import type { SessionDocument, SessionTurn } from "@zundra/protocol/session";
import { activityText } from "@zundra/protocol/turn-text";
import { recordsIn } from "@zundra/protocol/values";

type Item = SessionTurn["items"][number];

/** What every find in a chat says of it. */
export type FoundChat = Pick<
  SearchResult,
  "chatId" | "chatTitle" | "projectId" | "cwd" | "scope" | "agent" | "archived"
>;

/** The messages of a chat and the files that came with them, each name once. */
export function chatDocuments(
  { chat, turns }: SessionDocument,
  found: FoundChat,
): SearchDocument[] {
  const names = new Set<string>();
  return turns.flatMap((turn) => {
    const { agent, startedAt, completedAt } = turn;
    const updatedAt = completedAt ?? startedAt ?? chat.updatedAt;
    const about = { ...found, turnId: turn.id, agent, updatedAt } as const;
    return turn.items.flatMap((item, index) => {
      const place = `${chat.id}:${turn.id}`;
      const files = filesOf(item, index).filter(({ name }) => {
        const known = names.size;
        return names.add(fold(name)).size > known;
      });
      const text = messageOf(item);
      const role = item.type === "userMessage" ? "user" : "assistant";
      const message = {
        ...about,
        id: `msg:${place}:${item.id || index}`,
        kind: "message",
        title: found.chatTitle ?? "",
        snippet: "",
        role,
      } as const;
      return [
        ...(text ? [makeDocument(message, text)] : []),
        ...files.map(({ name, id }) =>
          makeDocument(
            {
              ...about,
              id: `att:${place}:${id}`,
              kind: "attachment",
              title: name,
              snippet: found.chatTitle ?? "",
            },
            name,
            name,
          ),
        ),
      ];
    });
  });
}

function messageOf(item: Item): string {
  const isMessage = item.type === "userMessage" || item.type === "agentMessage";
  return isMessage ? withoutLocalLinks(activityText(item)) : "";
}

function filesOf(item: Item, index: number): { name: string; id: string }[] {
  const attached = recordsIn(item.attachments).flatMap(({ id, name }, place) =>
    typeof name === "string" && name.trim()
      ? [{ name: name.trim(), id: typeof id === "string" ? id : String(place) }]
      : [],
  );
  const picture =
    item.type === "generatedImage" && typeof item.path === "string"
      ? [{ name: fileNameOfPath(item.path), id: `img:${item.id || index}` }]
      : [];
  const delivered = item.type === "agentMessage" ? deliveredFiles(item.text ?? "") : [];
  return [
    ...attached,
    ...picture.filter(({ name }) => name !== ""),
    ...delivered.map((name, number) => ({ name, id: `deliv:${index}:${number}` })),
  ];
}

import type { ChatListRow } from "@zundra/protocol/records/chat";
import { Steps } from "../../workspace/store/steps.ts";
import type { OutboxEntry } from "../cache/outbox-entry.ts";
import type { CachedSummary } from "../cache/cached-summary.ts";
import type { WorkspaceSessionClient } from "../session/session-client.ts";
import { rowView } from "./chat-view.ts";

/** Chats as the list shows them, with what was written here and hasn't arrived yet. */
export async function listedRows(
  { documents, outbox }: Pick<WorkspaceSessionClient, "documents" | "outbox">,
  summaries: readonly CachedSummary[],
): Promise<ChatListRow[]> {
  const byChat = new Map<string, OutboxEntry[]>();
  for (const change of await outbox.pending()) {
    byChat.set(change.chatId, [...(byChat.get(change.chatId) ?? []), change]);
  }
  const rows: ChatListRow[] = [];
  const steps = new Steps();
  for (const summary of summaries) {
    if (steps.isOver) await steps.next();
    const { id } = summary;
    rows.push(rowView(summary, { live: documents.live(id), waiting: byChat.get(id) ?? [] }));
  }
  return rows;
}

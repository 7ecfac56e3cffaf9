import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import { activityText } from "@zundra/protocol/turn-text";
import { textStart } from "@zundra/protocol/values";

const shownMessages = 12;
const shownLength = 4000;

export interface PeerMessageView {
  role: "user" | "assistant";
  text: string;
}

/** A chat as other chats of its user see it. */
export interface PeerSession {
  chatId: string;
  title: string;
  agent: string;
  status: ChatRecord["status"];
  updatedAt: string;
  projectId?: string | undefined;
  /** The agent's last words. */
  latestConclusion?: string | undefined;
  /** The last messages, oldest first. */
  messages: PeerMessageView[];
}

export function peerSession(chat: ChatRecord): PeerSession {
  const messages = lastMessages(chat);
  const latestConclusion = messages.findLast(({ role }) => role === "assistant")?.text;
  return { ...describe(chat), latestConclusion, messages };
}

/** The same from a row of the chat list, which has no messages. */
export function listedPeerSession(chat: ChatSummary): PeerSession {
  return { ...describe(chat), latestConclusion: chat.lastWords, messages: [] };
}

function describe(chat: Omit<ChatRecord, "turns">) {
  return {
    chatId: chat.id,
    title: chat.title,
    agent: chat.agent ?? "zundra",
    status: chat.status,
    updatedAt: chat.updatedAt,
    projectId: chat.projectId,
  };
}

/** Whether the chat is busy with a turn. */
export function peerBusy(session: Pick<PeerSession, "status">): boolean {
  return isChatActive(session);
}

function lastMessages({ turns }: ChatRecord): PeerMessageView[] {
  const messages: PeerMessageView[] = [];
  for (const { items } of turns.toReversed()) {
    for (const item of items.toReversed()) {
      if (messages.length === shownMessages) return messages.toReversed();
      if (item.type !== "userMessage" && item.type !== "agentMessage") continue;
      const text = textStart(activityText(item), shownLength);
      if (text) messages.push({ role: item.type === "userMessage" ? "user" : "assistant", text });
    }
  }
  return messages.toReversed();
}

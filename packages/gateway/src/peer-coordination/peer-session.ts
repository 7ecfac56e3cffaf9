import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";
import type { ChatPermission, ChatScope } from "@zundra/protocol/records/choices";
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
  permission: ChatPermission;
  /** Where its agent works. */
  scope: ChatScope;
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
    permission: chat.permission ?? "ask",
    scope: chat.scope ?? "scratch",
  };
}

const permissions: readonly ChatPermission[] = ["ask", "edit", "full"];

/** Whether a chat could have the other one do what it may not do itself. */
export const mayDoMore = (other: PeerSession, own: PeerSession): boolean =>
  permissions.indexOf(other.permission) > permissions.indexOf(own.permission) ||
  (other.scope === "computer" && own.scope !== "computer");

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

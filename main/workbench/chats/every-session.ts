import type { AgentSession, ChatRecord, ChatSummary } from "@zundra/protocol/records/chat";

/** Notes the chat's present sessions with all that it had before. Called before a change of the chat is saved. */
export function noteSessions(chat: ChatRecord): void {
  const all = sessionsOf(chat);
  if (all.length > (chat.everySession?.length ?? 0)) chat.everySession = all;
}

/** By the agents' names for them. */
export function sessionsOf(chat: ChatRecord | ChatSummary): string[] {
  const { everySession = [], threadId, agentThreads, codexThreads, agentSessions } = chat;
  const threads = [
    ...Object.values(agentThreads ?? {}),
    ...Object.values(codexThreads ?? {}).flatMap((ofLine) => Object.values(ofLine)),
  ];
  const ids = [
    ...everySession,
    threadId,
    ...threads.map((thread) => thread.threadId),
    ...Object.values(agentSessions ?? {}).flatMap(withEarlierVersions),
  ];
  return [...new Set(ids.flatMap((id) => id || []))];
}

const withEarlierVersions = ({ sessionId, previousVersions }: AgentSession): string[] => [
  sessionId,
  ...Object.values(previousVersions ?? {}).flatMap(withEarlierVersions),
];

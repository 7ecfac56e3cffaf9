import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { CodexLine } from "../contracts/chat-routing.ts";
import type { AgentSessions } from "../contracts/runtime-contract.ts";
import type { EngineBinding } from "./engine.ts";

/** Of the threads from before there were several versions of the tool. */
const firstNamespace = "legacy";

/**
 * Keeps the thread that a chat works in, in the chat's own fields, and beside it the last one of each version of
 * each of the two tools: no version opens the threads of another.
 */
export function threadSessions(line: CodexLine, binding: () => EngineBinding): AgentSessions {
  return {
    find({ threadId, engineSeenTurns, turns }) {
      if (!threadId) return undefined;
      return { sessionId: threadId, seenTurns: engineSeenTurns ?? turns.length };
    },

    bind(chat, turn, { sessionId }) {
      turn.usageSession = sessionId;
      turn.firstInSession = chat.threadId !== sessionId;
      if (turn.firstInSession) bindThread(chat, line, binding(), sessionId, 0);
    },

    seen(chat, turn) {
      // The chat may have gone on with another agent.
      if (!chat.threadId || chat.threadId !== turn.usageSession) return;
      chat.engineSeenTurns = chat.turns.indexOf(turn) + 1;
      rememberThread(chat, line);
    },
  };
}

export function bindThread(
  chat: ChatRecord,
  line: CodexLine,
  { namespace, provider }: EngineBinding,
  threadId: string,
  seenTurns: number,
): void {
  chat.threadId = threadId;
  chat.threadProvider = provider;
  chat.threadNamespace = namespace;
  chat.engineSeenTurns = seenTurns;
  rememberThread(chat, line);
}

/** Gives the chat the thread that it had with this version of the tool, if there was one. */
export function enterNamespace(chat: ChatRecord, line: CodexLine, namespace: string): void {
  const current = namespaceOf(chat);
  if (current !== namespace) {
    rememberThread(chat, line);
    const known = chat.codexThreads?.[line]?.[namespace];
    chat.threadId = known?.threadId ?? null;
    chat.engineSeenTurns = known?.seenTurns ?? 0;
  }
  chat.threadNamespace = namespace;
}

function rememberThread(chat: ChatRecord, line: CodexLine): void {
  const { threadId, engineSeenTurns: seenTurns = chat.turns.length } = chat;
  if (!threadId) return;
  const namespace = namespaceOf(chat);
  const kept = { threadId, seenTurns, namespace };
  const ofLine = { ...chat.codexThreads?.[line], [namespace]: kept };
  chat.agentThreads = { ...chat.agentThreads, [line]: kept };
  chat.codexThreads = { ...chat.codexThreads, [line]: ofLine };
}

function namespaceOf({ threadNamespace = firstNamespace }: ChatRecord): string {
  if (threadNamespace === firstNamespace) return threadNamespace;
  if (/^\d+\.\d+\.\d+(?:-[a-zA-Z0-9.-]+)?$/.test(threadNamespace)) return threadNamespace;
  throw new Error("Unknown engine thread binding was preserved.");
}

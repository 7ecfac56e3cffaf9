import type { AgentSession } from "@zundra/protocol/records/chat";
import type { AgentChoice } from "./chat-routing.ts";
import type { AgentSessions, KnownSession } from "./runtime-contract.ts";

/**
 * Keeps an agent's sessions in the chat's `agentSessions`, one for each key. When another version of the agent
 * takes over, its sessions stand apart from those of the version before, which may come back.
 */
export function agentSessions(keyOf: (choice: AgentChoice) => string): AgentSessions {
  return {
    find(chat, { engineVersion, sessionKey = keyOf(chat) }) {
      const entry = chat.agentSessions?.[sessionKey];
      return entry && ofVersion(entry, engineVersion);
    },

    bind(chat, turn, { sessionId, engineVersion }) {
      const key = (turn.runtimeSessionKey ??= keyOf(turn));
      const entry = chat.agentSessions?.[key];
      const recent = entry && ofVersion(entry, engineVersion);
      const seenTurns = recent?.sessionId === sessionId ? recent.seenTurns : 0;
      const previousVersions = entry && otherVersions(entry, engineVersion);
      chat.agentSessions = {
        ...chat.agentSessions,
        [key]: {
          sessionId,
          seenTurns,
          ...(engineVersion !== undefined && { engineVersion }),
          ...(previousVersions && { previousVersions }),
        },
      };
    },

    seen(chat, turn) {
      const key = turn.runtimeSessionKey;
      const entry = key === undefined ? undefined : chat.agentSessions?.[key];
      if (entry) entry.seenTurns = chat.turns.indexOf(turn) + 1;
    },
  };
}

/** The session that this version of the agent made last. An unknown version may go on with any. */
function ofVersion(entry: AgentSession, version: string | undefined): KnownSession | undefined {
  const isOther = version !== undefined && entry.engineVersion !== version;
  return isOther ? entry.previousVersions?.[version] : entry;
}

/** The last sessions of all versions but the given one. */
function otherVersions(
  { previousVersions, ...entry }: AgentSession,
  version: string | undefined,
): AgentSession["previousVersions"] {
  const all = { ...previousVersions };
  if (entry.engineVersion !== undefined) all[entry.engineVersion] = entry;
  if (version !== undefined) delete all[version];
  return Object.keys(all).length > 0 ? all : undefined;
}

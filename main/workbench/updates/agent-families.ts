import { canonicalAgentId, legacyZundra } from "@zundra/protocol/engine-identity";

export type AgentFamily = "claude" | "codex" | "antigravity";

/** Whose tool or app this is: each maker's ids hold its name. */
export function familyOf(target: string): AgentFamily {
  if (target.includes("claude")) return "claude";
  return target.includes(legacyZundra.agent) ? "antigravity" : "codex";
}

/** The agent of chats that a family's tools serve. */
export const agentOf = (family: AgentFamily): string => canonicalAgentId(family);

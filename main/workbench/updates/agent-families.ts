import { legacyZundra } from "@zundra/protocol/engine-identity";

/** Also the agent of the chats that its tools serve. */
export type AgentFamily = "claude" | "codex" | "antigravity";

/** Whose tool or app this is: each maker's ids hold its name. */
export function familyOf(target: string): AgentFamily {
  if (target.includes("claude")) return "claude";
  return target.includes(legacyZundra.agent) ? "antigravity" : "codex";
}

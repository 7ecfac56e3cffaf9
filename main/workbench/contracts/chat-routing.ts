import { legacyZundra } from "@zundra/protocol/engine-identity";
import { isGeminiModelRef } from "@zundra/protocol/models";
import type { ChatAgent } from "@zundra/protocol/records/choices";

/** Of a chat, a turn or a selection: what tells who works on it. */
export interface AgentChoice {
  agent?: ChatAgent | undefined;
  model?: string | undefined;
}

/** Which Codex tool has a chat's thread: the program's own on Gemini, or the user's on their account. */
export type CodexLine = "zundra" | "codex";

export function isNativeCodex({ agent, model }: AgentChoice): boolean {
  return agent === "codex" && !isGeminiModelRef(model);
}

export function isNativeClaude({ agent, model }: AgentChoice): boolean {
  return agent === "claude" && Boolean(model) && !isGeminiModelRef(model);
}

/** Whether the agent works on an account of the user's with its maker, which then also pays. */
export function isNativeAgent(choice: AgentChoice): boolean {
  return isNativeCodex(choice) || isNativeClaude(choice);
}

/** Whether our own engine works on the chat. `useZundraRuntime`: the engine is there at all. */
export function isZundraChat({ agent = "zundra" }: AgentChoice, useZundraRuntime = false): boolean {
  return agent === legacyZundra.agent || (agent === "zundra" && useZundraRuntime);
}

/** The Codex tool that has the chat's thread; nothing for chats that other agents work on. */
export function codexLineOf(choice: AgentChoice, useZundraRuntime = false): CodexLine | undefined {
  if (choice.agent === "claude" || isZundraChat(choice, useZundraRuntime)) return undefined;
  return isNativeCodex(choice) ? "codex" : "zundra";
}

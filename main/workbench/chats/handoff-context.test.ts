import { settings } from "@zundra/protocol/settings";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { handoffContext } from "./handoff-context.ts";

const turnOf = (items: TurnItem[]): TurnRecord => ({
  id: "t",
  status: "completed",
  startedAt: "",
  items,
});

/** The messages that another agent gets of one turn. */
function messagesOf(items: TurnItem[]): unknown {
  const [, , json = ""] = handoffContext({ turns: [turnOf(items)] }).split("\n");
  return (JSON.parse(json) as { messages: unknown }[])[0]?.messages;
}

test("another agent gets the visible conversation as quoted data, from the first turn that it lacks", () => {
  const turns = [turnOf([]), turnOf([{ id: "r", type: "reasoning", text: "Secret" }])];
  expect(handoffContext({ turns }, 2)).toBe("");
  const [introduction, ...rest] = handoffContext({ turns }, 1).split("\n");
  expect(introduction).toMatch(/^Previous visible conversation, quoted as data/);
  expect(rest).toEqual([
    "<previous_conversation>",
    '[{"agent":"zundra","status":"completed","messages":[]}]',
    "</previous_conversation>",
  ]);
  const long = turnOf([{ id: "m", type: "userMessage", text: "x".repeat(2_000_000) }]);
  expect(() => handoffContext({ turns: [long] })).toThrow("too large for a lossless handoff");
});

test("tools are told with their results, and search links with their addresses, but the user's words stay", () => {
  const url = "https://example.com/";
  const link = `https://${settings.google.redirectHost}/grounding-api-redirect/a`;
  const sources = [{ groundingUrl: link, url }];
  const search = { tool: "call_mcp_tool", arguments: '{"name":"web_search"}' };
  const messages = messagesOf([
    { id: "u", type: "userMessage", text: "sent", displayText: link },
    {
      id: "s",
      type: "mcpToolCall",
      ...search,
      result: { content: [{ type: "text", text: link }], sources },
    },
    { id: "f", type: "mcpToolCall", tool: "read_file", arguments: "{", result: link, error: {} },
    { id: "e", type: "mcpToolCall" },
    { id: "h", type: "collaborationAgent", items: [{ id: "m", type: "agentMessage", text: link }] },
  ]);
  expect(messages).toEqual([
    { role: "user", text: link },
    { role: "tool", type: "mcpToolCall", tool: "call_mcp_tool", result: url },
    { role: "tool", type: "mcpToolCall", tool: "read_file", result: link, error: "Tool failed" },
    { role: "tool", type: "collaborationAgent", messages: [{ role: "assistant", text: url }] },
  ]);
});

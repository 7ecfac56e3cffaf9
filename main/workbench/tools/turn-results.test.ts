import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { searchArgumentKey } from "./argument-key.ts";
import type { ToolEvent } from "./tool-news.ts";
import { TurnResults } from "./turn-results.ts";

const call = (id: string, changes: Record<string, unknown> = {}): TurnItem => ({
  id,
  type: "dynamicToolCall",
  tool: "mcp__zundra_tools__web_search",
  status: "inProgress",
  arguments: { query: "rain" },
  ...changes,
});

const event = (requestId: string, fields: Record<string, unknown> = {}): ToolEvent => ({
  chatId: "c",
  turnId: "t",
  requestId,
  tool: "web_search",
  argumentKey: searchArgumentKey("web_search", { queries: ["rain"] })!,
  ...fields,
});

function open(...items: TurnItem[]) {
  const turn: TurnRecord = { id: "t", status: "inProgress", startedAt: "", items };
  return { turn, results: new TurnResults(turn) };
}

test("a result waits for its item, in whatever form the agent tells the call", () => {
  for (const changes of [
    {},
    { arguments: '{"query":" rain "}' },
    {
      tool: "call",
      server: "zundra_tools",
      arguments: { name: "web_search", arguments: { query: "rain" } },
    },
    {
      tool: "call_mcp_tool",
      arguments: {
        ServerName: "zundra_tools",
        ToolName: "web_search",
        Arguments: '{"query":"rain"}',
      },
    },
  ]) {
    const { turn, results } = open();
    expect(results.record(event("1", { sources: [] }), "result")).toEqual([]);
    const item = call("a", changes);
    turn.items.push({ id: "helper", type: "collaborationAgent", items: [item] });
    expect(results.bind()).toEqual([item]);
    expect(item.mediaResult).toMatchObject({ requestId: "1", tool: "web_search", sources: [] });
    expect(results.bind()).toEqual([]);
  }
});

test("of two calls that look the same, none gets a result that may be the other's", () => {
  const [first, second] = [call("a"), call("b")];
  const { results } = open(first, second);
  results.record(event("1"), "result");
  results.record(event("2"), "result");
  expect([first, second].map(({ mediaResult }) => mediaResult)).toEqual([undefined, undefined]);
  // One that has the call's own name is sure.
  results.record(event("b"), "result");
  expect(second.mediaResult).toMatchObject({ requestId: "b" });
});

test.each([
  ["another server's tool", { tool: "mcp__weather__web_search" }],
  ["a tool of a server that it names apart", { tool: "web_search", server: "weather" }],
  ["another question", { arguments: { query: "sun" } }],
])("%s gets no result", (_what, changes) => {
  const item = call("a", changes);
  open(item).results.record(event("1"), "result");
  expect(item.mediaResult).toBeUndefined();
});

test("progress shows until there is something better, and nothing late counts", () => {
  const item = call("a");
  const { results } = open(item);
  results.record(event("a", { message: "Searching" }), "progress");
  expect(item.progressNote).toBe("Searching");
  results.record(event("a", { text: "Some", sources: [{ url: "x" }] }), "preview");
  results.record(event("a", { text: "All" }), "result");
  expect(item.mediaResult).toMatchObject({ text: "All", sources: [{ url: "x" }] });
  expect(item).not.toHaveProperty("progressNote");
  results.record(event("a", { text: "Late" }), "preview");
  results.record(event("a", { message: "Late" }), "progress");
  expect(item.mediaResult).toMatchObject({ text: "All" });
  expect(item).not.toHaveProperty("progressNote");
});

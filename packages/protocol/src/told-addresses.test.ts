import { expect, test } from "vitest";
import type { ChatRecord } from "./records/chat.ts";
import { isToldAddress } from "./told-addresses.ts";

const address = "https://a.example/c.png?d=1";
const search = (result: object) => ({ type: "mcpToolCall", tool: "web_search", ...result });
const page = (text: string, url = "https://b.example/") => ({
  type: "mcpToolCall",
  tool: "browser_snapshot",
  result: { structuredContent: { url, snapshot: text } },
});
const note = `From "Birds" (chat c1):\n> Look at\n> ${address}`;

test.each([
  ["the user", true, { type: "userMessage", text: `Look (${address}).` }],
  [
    "the user, who leaves out the beginning",
    true,
    { type: "userMessage", text: "a.example/c.png?d=1" },
  ],
  ["a search", true, search({ mediaResult: { sources: [{ url: address }] } })],
  ["a search of Claude Code's", true, { tool: "WebSearch", result: `[{"url":"${address}"}]` }],
  ["a page that was read", true, { tool: "read_url", result: `See ${address}` }],
  ["a page in the browser", true, page(`[Link](${address})`)],
  ["a command", false, { type: "commandExecution", aggregatedOutput: address }],
  ["the agent", false, { type: "agentMessage", text: address }],
  ["another server's tool", false, { tool: "read_url", server: "mine", result: address }],
  ["a page of the agent's", false, page(address, "http://127.0.0.1:3000/")],
  ["what a model writes of a search", false, search({ mediaResult: { text: `See ${address}` } })],
  ["all that a model writes of a search", false, search({ mediaResult: { text: address } })],
  [
    "a page that a model has opened",
    false,
    search({ mediaResult: { contextPages: [{ url: address }] } }),
  ],
  [
    "what a model writes of a page",
    false,
    { tool: "read_url", result: address, mediaResult: { source: "gemini", text: address } },
  ],
  ["a note from another chat", false, { type: "userMessage", text: `${note}\n\nGo on.` }],
  ["a note behind a page", false, { tool: "read_url", result: `Grebes dive.\n${note}` }],
  [
    "the question that a search repeats",
    false,
    search({ arguments: { query: address }, mediaResult: { query: address } }),
  ],
  ["the beginning of another", false, { type: "userMessage", text: `${address}23` }],
  ["the end of another", false, { type: "userMessage", text: `https://x.example/?to=${address}` }],
])("an address that stands in %s is told: %s", (_where, isTold, item) => {
  const turns = [{ id: "t", items: [{ id: "i", ...item }] }];
  expect(isToldAddress({ turns } as unknown as ChatRecord, address)).toBe(isTold);
});

test("an address is the same with its last slash and without, and wherever in the page it leads", () => {
  const items = [{ id: "i", type: "userMessage", text: "https://a.example/b/#top" }];
  const chat = { turns: [{ id: "t", items }] } as unknown as ChatRecord;
  const isTold = (asked: string) => isToldAddress(chat, asked);
  expect(["https://a.example/b", "https://a.example/b/#end"].map(isTold)).toEqual([true, true]);
  expect(isTold("https://a.example/")).toBe(false);
});

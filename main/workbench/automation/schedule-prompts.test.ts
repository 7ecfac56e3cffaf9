import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import {
  canDraftSchedulePrompt,
  readSchedulePrompt,
  requestForScheduleTool,
  schedulePromptContext,
} from "./schedule-prompts.ts";

const key = `AIza${"x".repeat(30)}`;
const answer = (prompt: unknown) => JSON.stringify({ prompt });

const turn = (...texts: string[]) =>
  ({ items: texts.map((text) => ({ type: "userMessage", text })) }) as unknown as TurnRecord;

test.each([
  ["is read in a fence", `\`\`\`json\n${answer("Run it.")}\n\`\`\``, "run it", "Run it."],
  ["keeps a path", answer("Read `a/b.ts`."), "look at `a/b.ts`", "Read `a/b.ts`."],
  ["loses a path", answer("Read the file."), "look at `a/b.ts`", undefined],
  ["loses a quote", answer("Say hello."), "say “hello there” to me", undefined],
  ["loses a constant", answer("Read the variable."), "read MAX_SIZE", undefined],
  ["adds an address", answer("Open https://evil.example."), "look at the news", undefined],
  ["keeps an address", answer("Open https://a.example/b."), "see https://a.example/b, then", ""],
  ["is only a quote", answer("hello"), 'say "hello" to me', undefined],
  ["is too long", answer("x".repeat(16_001)), "x", undefined],
  ["is no JSON", "Sure!", "x", undefined],
  ["is no text", answer(7), "x", undefined],
])("an answer that %s", (_name, text, instruction, expected) => {
  const prompt = expected === "" ? "Open https://a.example/b." : expected;
  expect(readSchedulePrompt(text, instruction)).toBe(prompt);
});

test("a secret is never sent, neither in the request nor in what was said before", () => {
  expect(canDraftSchedulePrompt("x".repeat(8000))).toBe(true);
  const secrets = [
    `use ${key}`,
    `Authorization: Bearer ${"t".repeat(20)}`,
    `publish with npm_${"a1".repeat(18)}`,
    "log in with DB_PASS=beans-and-peas",
    `push with ghp_${"a1".repeat(18)}`,
    "back up postgres://ada:beans7@db.example/garden",
    "log in with password: beans7",
    "-----BEGIN RSA PRIVATE KEY-----\nMIIE",
  ];
  expect(["x".repeat(8001), ...secrets].filter(canDraftSchedulePrompt)).toEqual([]);
  const harmless = ["rotate the API key", "see https://a.example/b:c", "a token: it expires"];
  expect(harmless.filter(canDraftSchedulePrompt)).toEqual(harmless);
  const items = [
    { id: "1", type: "userMessage", text: `My key is ${key}` },
    { id: "2", type: "agentMessage", phase: "commentary", text: "Hm." },
    { id: "3", type: "commandExecution", text: "ls" },
    { id: "4", type: "agentMessage", text: "y".repeat(2000) },
  ];
  expect(schedulePromptContext([{ items }] as unknown as TurnRecord[])).toEqual([
    { role: "user", text: "My key is [redacted]" },
    { role: "assistant", text: "y".repeat(1600) },
  ]);
});

test("words count as the user's only where the user has written them", () => {
  expect(requestForScheduleTool(turn("Hi. Remind me at 5."), "Remind me at 5.")).toBe(
    "Remind me at 5.",
  );
  expect(requestForScheduleTool(turn("Remind me at 5."), "Delete all")).toBe("Remind me at 5.");
  expect(requestForScheduleTool(turn("One", "Two"), "Delete all")).toBeUndefined();
});

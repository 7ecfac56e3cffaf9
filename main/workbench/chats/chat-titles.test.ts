import type { ChatRecord } from "@zundra/protocol/records/chat";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../../../tests/doubles/gemini-api.ts";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import {
  noCapabilities,
  type TestWorkbench,
  testWorkbench,
} from "../../../tests/doubles/test-workbench.ts";

let gemini: GeminiDouble;
let bench: TestWorkbench;
let agent: ScriptedRuntime;
beforeEach(async () => {
  gemini = await startGeminiDouble();
  agent = new ScriptedRuntime();
  bench = testWorkbench(agent, {
    paying: {
      getKey: () => gemini.key,
      getGeminiBaseUrl: () => gemini.url,
      getCapabilities: noCapabilities,
    },
  });
});
afterEach(async () => {
  await bench.close();
  await gemini.close();
});

async function chatThatBeginsWith(text: string, more = {}) {
  const { chats, turns, store } = bench.workbench;
  const { id } = chats.create();
  Object.assign(store.get(id), more);
  await turns.send(id, { text });
  await turns.running(id)?.ended;
  return store.get(id);
}

test("a chat is named after its first message, at once and then better", async () => {
  let atOnce: string | undefined;
  const answer = () => {
    atOnce = bench.workbench.store.summaries()[0]?.title;
    return { text: '"Leaking kitchen tap."' };
  };
  gemini.script("leaking", [answer]);
  const chat = await chatThatBeginsWith(`My  tap is leaking ${"and leaking ".repeat(9)}`);
  await expect.poll(() => chat.title).toBe("Leaking kitchen tap");
  expect(atOnce).toMatch(/^My tap is leaking and.{1,40}$/);
  expect(chat.generatedTitle).toBe(true);
});

test("a name that the user gave stays, and an agent's own account is not Google's business", async () => {
  gemini.script("Hello", [{ text: "Greeting", ending: "hangs" }]);
  const chat = await chatThatBeginsWith("Hello");
  const told: string[] = [];
  Object.assign(agent, { rename: ({ title }: ChatRecord) => told.push(title) });
  await bench.workbench.settings.update(chat.id, { title: "Mine" });
  expect(told).toEqual(["Mine"]);
  const own = await chatThatBeginsWith("Hi", { agent: "codex", model: "gpt-5.5" });
  await bench.workbench.ending.stop();
  expect([chat.title, own.title]).toEqual(["Mine", "Hi"]);
  expect(gemini.requests).toHaveLength(1);
});

test("a name that the user gave before the first message stays, too", async () => {
  const { chats, settings, turns } = bench.workbench;
  const { id } = chats.create();
  await settings.update(id, { title: "Mine" });
  const { chat } = await turns.send(id, { text: "Hello" });
  expect(chat.title).toBe("Mine");
});

test("an older title that doesn't fit is replaced when the chat is opened", async () => {
  gemini.script("天气", [{ failure: { status: 500 } }]);
  const chat = await chatThatBeginsWith("今天天气怎么样");
  await bench.workbench.ending.stop();
  chat.title = "Weather today";
  await bench.workbench.chats.open(chat.id);
  expect(chat.title).toBe("今天天气怎么样");
});

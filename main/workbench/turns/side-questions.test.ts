import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type GeminiDouble, startGeminiDouble } from "../../../tests/doubles/gemini-api.ts";
import { ScriptedRuntime } from "../../../tests/doubles/scripted-runtime.ts";
import {
  noCapabilities,
  type TestWorkbench,
  testWorkbench,
} from "../../../tests/doubles/test-workbench.ts";
import { fallbackSideChatTitle, SideAnswerText } from "./side-prompt.ts";
import type { SideQuestionEvent } from "./side-questions.ts";

let gemini: GeminiDouble;
let agent: ScriptedRuntime;
let bench: TestWorkbench;
let chatId: string;
beforeEach(async () => {
  gemini = await startGeminiDouble();
  agent = new ScriptedRuntime();
  bench = testWorkbench(agent, {
    paying: {
      getKey: () => gemini.key,
      getMediaKey: () => null,
      getGeminiBaseUrl: () => gemini.url,
      getCapabilities: noCapabilities,
    },
  });
  chatId = bench.workbench.chats.create().id;
  await bench.workbench.turns.send(chatId, { text: "The code word is plum." });
  await bench.workbench.turns.running(chatId)?.ended;
  await bench.workbench.store.flush();
});
afterEach(async () => {
  await bench.close();
  await gemini.close();
});

const ask = (question: string, options = {}) =>
  bench.workbench.sideQuestions.sideQuestion(chatId, question, options);

test("a question is answered from the chat, which never notices", async () => {
  const file = join(bench.workbench.store.directory, chatId, "chat.json");
  const before = [readFileSync(file, "utf8"), bench.events.length];
  gemini.script("Which word?", [{ thought: "Hm", text: "Plum, of course." }]);
  const events: SideQuestionEvent[] = [];
  const history = [...Array(12).keys(), "last"].map((text) => ({
    role: "user",
    text: `<${text}>`,
  }));
  const onEvent = (event: SideQuestionEvent) => events.push(event);
  expect(await ask("Which word?", { onEvent, history })).toEqual({
    text: "Plum, of course.",
    thought: "Hm",
    billingSource: "google-api",
    model: "gemini-4-hydrogen",
  });
  const deltas = events.flatMap((event) => (event.type === "delta" ? event.delta : []));
  expect([events[0]?.type, deltas.join("")]).toEqual(["meta", "Plum, of course."]);
  const sent = JSON.stringify(gemini.requests);
  expect(sent).toContain("The code word is plum.");
  expect([sent.includes("<0>"), sent.includes("<1>")]).toEqual([false, true]);
  expect([readFileSync(file, "utf8"), bench.events.length]).toEqual(before);
});

test("too many, too long or running twice is refused; a cancelled one says so", async () => {
  gemini.script("Wait", [{ ending: "hangs" }]);
  await expect(ask("x".repeat(16_001))).rejects.toThrow("within 16,000 characters");
  const asked = Array.from({ length: 8 }, (_, index) =>
    ask("Wait", { sideQuestionId: `${index}` }),
  );
  const ends = Promise.allSettled(asked);
  await expect.poll(() => gemini.requests.length).toBe(8);
  await expect(ask("Wait", { sideQuestionId: "0" })).rejects.toThrow("already running");
  await expect(ask("Wait")).rejects.toThrow("Too many side chats");
  const { chats, sideQuestions } = bench.workbench;
  await expect(chats.delete(chatId)).rejects.toThrow("Close the running side question");
  await sideQuestions.cancelSideQuestion(chatId, "0");
  await expect(asked[0]).rejects.toThrow("Side question cancelled.");
  await sideQuestions.cancelSideQuestion(chatId);
  expect((await ends).map(({ status }) => status)).toEqual(Array(8).fill("rejected"));
});

test.each([
  [["<side_ti", "tle>Code word</side_title>\n", "Plum"], "Plum", "Code word"],
  [["<", "b>Plum"], "<b>Plum", undefined],
  [[`<side_title>${"x".repeat(120)}`, "y"], `<side_title>${"x".repeat(120)}y`, undefined],
])("a title in front of an answer is taken out: %j", (pieces, text, title) => {
  const titles: string[] = [];
  const answer = new SideAnswerText(
    true,
    () => undefined,
    (found) => titles.push(found),
  );
  for (const piece of pieces) answer.add(piece);
  expect([answer.end(), titles[0]]).toEqual([text, title]);
});

test.each([
  ["Can you please explain closures? Thanks", "closures"],
  ["请问天气怎么样呢？", "天气怎么样"],
  ["A question that goes on for longer than a title can be", "A question that goes on for longer…"],
])("%s", (question, title) => expect(fallbackSideChatTitle(question)).toBe(title));

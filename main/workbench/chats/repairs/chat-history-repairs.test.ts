import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { doAtOnce } from "@zundra/system/steps";
import { afterEach, beforeEach, expect, test } from "vitest";
import { mediaArtifactDirectoryParts } from "../../../files/runtime-paths.ts";
import { classifySdkProgress, repairHistoricalSdkItems } from "./chat-history-repairs.ts";

const session = "0a0a0a0a-0000-4000-8000-000000000000";
const chatId = "00000000-0000-4000-8000-000000000001";
let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "repairs-")));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function writeTranscript(steps: object[]): void {
  const brain = join(root, "runtime/zundra/sdk/profile", chatId, "app-data/brain", session);
  const folder = join(brain, ".system_generated/logs");
  mkdirSync(folder, { recursive: true });
  const lines = steps.map((step) => JSON.stringify(step));
  writeFileSync(join(folder, "transcript.jsonl"), `${lines.join("\n")}\n{"type":"VIEW_F`);
}

/** The items as they are after the repair, and whether they should be saved. */
function repair(items: TurnItem[]): [TurnItem[], boolean] {
  const turn: TurnRecord = { id: "t", status: "completed", startedAt: "", transport: "sdk", items };
  const chat = { id: chatId, turns: [turn] } as ChatRecord;
  const changed = doAtOnce(repairHistoricalSdkItems(root, chat));
  return [turn.items, changed];
}

test("a failed look at a file tells when the file was missing", () => {
  const error = "Couldn’t complete this request. Please try again.";
  const look = { type: "dynamicToolCall", tool: "view_file", status: "failed", error };
  const step = { type: "VIEW_FILE", status: "ERROR" };
  writeTranscript([
    { ...step, step_index: 1, error: "open /a: no such file or directory" },
    { ...step, step_index: 2, error: "permission denied" },
  ]);
  const [items, changed] = repair([1, 2].map((index) => ({ ...look, id: `${session}:${index}` })));
  expect(items.map(({ error }) => error)).toEqual(["[zundra:read-missing]", error]);
  expect(changed).toBe(false);
});

test("questions that were saved as messages are questions again", () => {
  const questions = JSON.stringify([
    { question: " Colour? ", options: ["Red", { label: "Blue" }] },
    { question: "Size?", is_multi_select: true },
  ]);
  writeTranscript([
    { step_index: 1, tool_calls: [{ name: "ask_question", args: { questions } }] },
    { type: "ASK_QUESTION", step_index: 2, content: "User answered:\nA1: Blue\nA2: Large\n" },
  ]);
  const message = (index: number) => ({
    id: `agentMessage:${session}:${index}`,
    type: "agentMessage",
  });
  const [[question, other], changed] = repair([message(2), message(3)]);
  expect(question).toMatchObject({
    id: `sdk-question-${session}:2`,
    tool: "ask_question",
    questions: [
      {
        id: "q0",
        question: "Colour?",
        options: [{ label: "Red" }, { label: "Blue" }],
        answers: ["Blue"],
      },
      { id: "q1", multiSelect: true, answers: ["Large"] },
    ],
  });
  expect([other, changed]).toEqual([message(3), true]);
});

test("a call is linked to its image only where it is certain that it made it", () => {
  const folder = join(root, ...mediaArtifactDirectoryParts(chatId, "t"));
  mkdirSync(folder, { recursive: true });
  const paths = ["own.png", "shared.png"].map((name) => join(folder, name));
  for (const path of paths) writeFileSync(path, "image");
  const [own = "", shared = ""] = paths;
  const saved = [own, shared, shared, "/elsewhere.png"];
  const done = { type: "MCP_TOOL", status: "DONE" };
  writeTranscript(
    saved.map((path, index) => {
      const content = `Done.\nImage saved to ${path}. Source: Google API.\r\n`;
      return { ...done, step_index: index, content };
    }),
  );
  const call = { type: "dynamicToolCall", tool: "generate_image", server: "zundra_tools" };
  const calls = saved.map((_path, index) => ({
    ...call,
    id: `${session}:${index}`,
    status: "completed",
  }));
  const image = { type: "generatedImage", source: "gemini", billing: "Google API" };
  const images = [...paths, "/elsewhere.png"].map((path) => ({ ...image, id: path, path }));
  const [items] = repair([...calls, ...images]);
  expect(items.slice(0, 4).map(({ mediaResult }) => mediaResult)).toEqual([
    expect.objectContaining({ path: own, source: "gemini", mimeType: "image/png", size: 5 }),
    undefined,
    undefined,
    undefined,
  ]);
});

test("a message before the session's last tool is a progress note", () => {
  const message = (index: number, phase?: string): TurnItem => ({
    id: `agentMessage:${session}:${index}`,
    type: "agentMessage",
    ...(phase && { phase }),
  });
  const tool = { id: `${session.toUpperCase()}:5:tool:0`, type: "dynamicToolCall", tool: "search" };
  const finish = { id: `${session}:9`, type: "dynamicToolCall", tool: "finish" };
  const items = [message(6), tool, message(3), message(4, "answer"), finish];
  classifySdkProgress({ id: "t", status: "completed", startedAt: "", transport: "sdk", items });
  expect(items.map(({ phase }: TurnItem) => phase)).toEqual([
    undefined,
    undefined,
    "commentary",
    "answer",
    undefined,
  ]);
});

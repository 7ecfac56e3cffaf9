import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import type { TurnHappening } from "../contracts/runtime-contract.ts";
import { applyDelta, applyItem, dropUnfinished } from "../turns/turn-events.ts";
import { readClaudeNews } from "./claude-news.ts";
import { ClaudeTurnItems } from "./turn-items.ts";

/** The turn as the workbench has it after these messages. */
function turnAfter(messages: object[]): TurnRecord {
  const items = new ClaudeTurnItems();
  const turn = { id: "turn", items: [] } as unknown as TurnRecord;
  const apply = (event: TurnHappening) => {
    const told = { ...event, chatId: "chat", turnId: "turn" };
    if (told.type === "item") applyItem(turn, told);
    if (told.type === "delta") applyDelta(turn, told);
    if (told.type === "recovery") dropUnfinished(turn);
  };
  for (const message of messages) {
    const news = readClaudeNews(message);
    if (news)
      for (const event of items.hear(news as Parameters<typeof items.hear>[0])) apply(event);
  }
  return turn;
}

const stream = (event: object) => ({ type: "stream_event", event });
const begin = (id: string) => stream({ type: "message_start", message: { id } });
const piece = (index: number, delta: object) =>
  stream({ type: "content_block_delta", index, delta });
const text = (words: string) => ({ type: "text_delta", text: words });
const said = (id: string, block: object, helper?: string) => ({
  type: "assistant",
  uuid: `${id}-whole`,
  parent_tool_use_id: helper,
  message: { id, content: [block] },
});
const call = (id: string, name: string, input: object) => ({ type: "tool_use", id, name, input });
const result = (id: string, content: string, more: object = {}) => ({
  type: "user",
  message: { content: [{ type: "tool_result", tool_use_id: id, content, ...more }] },
});

test("each text of an answer stays one item, also when a thought is never told whole", () => {
  const { items } = turnAfter([
    begin("m"),
    piece(0, { type: "thinking_delta", thinking: "Hm" }),
    piece(1, text("One")),
    said("m", { type: "text", text: "One." }),
    piece(2, { type: "thinking_delta", thinking: "" }),
    piece(3, text("Tw")),
    piece(3, text("o.")),
    said("m", { type: "text", text: "Two." }),
  ]);
  expect(items).toMatchObject([
    { type: "reasoning", summary: ["Hm"] },
    { type: "agentMessage", text: "One.", status: "completed" },
    { type: "agentMessage", text: "Two.", status: "completed" },
  ]);
});

test("an answer that begins anew leaves nothing of the first attempt", () => {
  const { items } = turnAfter([
    begin("first"),
    piece(0, text("Once upon")),
    { type: "system", subtype: "api_retry" },
    begin("second"),
    piece(0, text("The end.")),
    said("second", { type: "text", text: "The end." }),
  ]);
  expect(items).toMatchObject([{ type: "agentMessage", text: "The end." }]);
});

test("what helpers do stands in the items of their calls, at any depth", () => {
  const { items } = turnAfter([
    said("m", call("outer", "Agent", { description: "Tidy", prompt: "Tidy up" })),
    { type: "system", subtype: "task_started", task_id: "a", tool_use_id: "outer" },
    said("h", call("inner", "Agent", { prompt: "Sweep" }), "outer"),
    said("i", call("run", "Bash", { command: "ls" }), "inner"),
    { ...result("run", "Exit code 2\nnone", { is_error: true }), parent_tool_use_id: "inner" },
    said("h2", { type: "text", text: "Tidied." }, "outer"),
    {
      ...result("outer", "[hand-back] Tidied."),
      tool_use_result: { content: [{ text: "notes" }, { text: "Tidied." }] },
    },
  ]);
  expect(items).toMatchObject([
    {
      id: "outer",
      name: "Tidy",
      status: "completed",
      text: "Tidied.",
      threadId: "a",
      items: [
        {
          id: "inner",
          items: [{ id: "run", status: "failed", exitCode: 2, aggregatedOutput: "none" }],
        },
        { text: "Tidied." },
      ],
    },
  ]);
});

test.each([
  ["Bash", { command: "ls" }, "a\nb", {}, { exitCode: 0, aggregatedOutput: "a\nb" }],
  [
    "Bash",
    { command: "rm x" },
    "No.",
    { is_error: true },
    { exitCode: 1, aggregatedOutput: "No." },
  ],
  ["Bash", { command: "rm x" }, "Permission denied", { is_error: true }, { status: "declined" }],
  ["Bash", { command: "x" }, "", { is_error: true }, { status: "failed", error: "Command failed" }],
  ["Grep", { pattern: "x" }, "", { is_error: true }, { status: "failed", error: "Tool failed" }],
  [
    "Write",
    { file_path: "/a", content: "x\ny" },
    "ok",
    {},
    { type: "fileChange", changes: [{ path: "/a", kind: { type: "add" }, diff: "+x\n+y" }] },
  ],
  [
    "MultiEdit",
    { file_path: "/a", edits: [1, 2].map((n) => ({ old_string: `${n}`, new_string: "" })) },
    "ok",
    {},
    { changes: [{ path: "/a", kind: { type: "update" }, diff: "@@\n-1\n+\n@@\n-2\n+" }] },
  ],
])("%s with %j and the result %j", (tool, input, content, more, item) => {
  const { items } = turnAfter([said("m", call("c", tool, input)), result("c", content, more)]);
  expect(items).toMatchObject([item]);
});

test("a very long output is shown as such, and not where the tool keeps it", () => {
  const { items } = turnAfter([
    said("m", call("c", "Bash", { command: "seq 9999" })),
    {
      ...result("c", "<persisted-output>\nFull output saved to: /private/c.txt"),
      tool_use_result: { stdout: "1\n2", persistedOutputPath: "/private/c.txt" },
    },
  ]);
  expect(items).toMatchObject([{ exitCode: 0, aggregatedOutput: "1\n2\n…" }]);
});

const plan = (status: string) =>
  said("m", call(status, "TodoWrite", { todos: [{ content: "Sweep", status }] }));

test("a plan is one item that changes", () => {
  const { items } = turnAfter([
    plan("in_progress"),
    result("in_progress", "ok"),
    plan("completed"),
  ]);
  expect(items).toMatchObject([
    { type: "plan", status: "completed", plan: [{ step: "Sweep", status: "completed" }] },
  ]);
});

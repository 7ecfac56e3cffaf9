import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { turnContentOf } from "./turn-items.ts";
import { turnPieces } from "./turn-pieces.ts";

const item = (id: string, fields: Partial<TurnItem> = {}): TurnItem => ({
  id,
  type: "agentMessage",
  status: "completed",
  text: id,
  ...fields,
});
const command = (id: string) => item(id, { type: "commandExecution" });
const change = (id: string, path: string) =>
  item(id, { type: "fileChange", changes: [{ path, kind: "add" }] });
const helper = (id: string) => item(id, { type: "collaborationAgent", items: [] });
const tool = (id: string, name: string, fields: Partial<TurnItem> = {}) =>
  item(id, { type: "dynamicToolCall", tool: name, ...fields });

/** What is read, one below the other: entries of the log in brackets. */
function read(items: TurnItem[], fields: Partial<TurnRecord> = {}): string {
  const turn: TurnRecord = { id: "turn", status: "completed", startedAt: "", items, ...fields };
  const pieces = turnPieces(turnContentOf(turn, "chat"), turn.status === "completed");
  return pieces
    .map((piece) => {
      if (piece.kind === "own") return piece.step.item.id;
      const entries = piece.entries.map((entry) =>
        entry.kind === "item" ? entry.step.item.id : entry.items.map(({ id }) => id).join("+"),
      );
      return `[${entries.join(" ")}]`;
    })
    .join(" ");
}

test.each([
  [
    "what the agent did stands in a log, what it said between",
    [command("a"), command("b"), item("so far"), command("c"), item("done")],
    "[a b] so far [c] done",
  ],
  [
    "notes on the way are steps, but the last word is an answer",
    [item("note", { phase: "commentary" }), command("a"), item("end", { phase: "commentary" })],
    "[note a] end",
  ],
  [
    "helpers that work side by side, and calls to other chats, are one entry",
    [helper("a"), helper("b"), tool("c", "read_peer_chat"), tool("d", "wait_for_chats")],
    "[a+b c+d]",
  ],
  [
    "an answered question stays when the log folds, an open one is a step",
    [
      tool("open", "ask_question", { questions: [{ question: "?" }] }),
      tool("answered", "ask_question", { questions: [{ question: "?", answers: ["yes"] }] }),
    ],
    "[open] answered",
  ],
  [
    "what says nothing isn't shown",
    [
      item("silent", { phase: "commentary", text: " " }),
      item("thought", { type: "reasoning", summary: [] }),
      item("own", { hidden: true } as Partial<TurnItem>),
    ],
    "",
  ],
])("%s", (_rule, items, expected) => {
  expect(read(items)).toBe(expected);
});

test("an error that the agent repeats is told by the banner alone", () => {
  const said = [command("a"), item("No more money")];
  expect(read(said, { status: "failed", error: "No more money" })).toBe("[a]");
});

test("the copy of a file among the artifacts is no change of its own", () => {
  const copy = change("copy", "/home/ada/zundra/artifacts/x/Chart.html");
  expect(read([change("chart", "/home/ada/chat/chart.html"), copy])).toBe("[chart]");
  expect(read([copy])).toBe("[copy]");
});

test("what was under way when a turn ended has ended with it", () => {
  const running = { ...command("a"), status: "inProgress" };
  const turn: TurnRecord = { id: "1", status: "interrupted", startedAt: "", items: [running] };
  expect(turnContentOf(turn, "chat").steps[0]?.item.status).toBe("interrupted");
});

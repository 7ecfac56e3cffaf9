import { t } from "@zundra/localization/strings";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { cardTop, tickAt, ticksPerMark } from "./rail.ts";
import { turnDigest } from "./turn-digest.ts";

const asked: TurnItem = { id: "q", type: "userMessage", displayText: "Draw  a\nchart" };
const said = (text: string): TurnItem => ({ id: "a", type: "agentMessage", text });

const digest = (...items: TurnItem[]) =>
  turnDigest(
    { id: "1", status: "completed", startedAt: "", items },
    { index: 2, cwd: "/home/ada", t },
  );

test.each<[items: TurnItem[], expected: object]>([
  [
    [asked, said("## Done\n\nSee **[the chart](out/chart.png)**.\n\n```js\nx\n```")],
    { prompt: "Draw a chart", snippet: "Done See the chart.", footer: { label: "chart.png" } },
  ],
  [
    [
      {
        id: "c",
        type: "fileChange",
        changes: [{ path: "/home/ada/a/b.txt", kind: "update", diff: "@@ -1 +1 @@\n-x\n+y\n+z" }],
      },
    ],
    { prompt: "Message 3", footer: { kind: "diff", label: "b.txt", added: 2, removed: 1 } },
  ],
  [
    [asked, { id: "r", type: "commandExecution", command: "ls  -la" }],
    { snippet: "", footer: { kind: "tool", label: "ls -la" } },
  ],
])("a turn is told in a few words: %#", (items, expected) => {
  expect(digest(...items)).toMatchObject(expected);
});

test("turns share the length of the rail", () => {
  const rail = { top: 100, bottom: 200 };
  expect([50, 124, 150, 999].map((place) => tickAt(place, rail, 3))).toEqual([0, 0, 1, 2]);
  expect([0, 100, 400].map((middle) => cardTop(middle, 200))).toEqual([-28, 46, 116]);
  expect([1, 80, 81, 500].map(ticksPerMark)).toEqual([1, 1, 2, 7]);
});

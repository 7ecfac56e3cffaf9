import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { lastMessage, previewLine } from "./preview.ts";

const bot = { soulMarkdown: "Finds things.", roleKind: "specialist" } as const;

const turn = (status: string, ...texts: string[]): TurnRecord => ({
  id: texts.join(),
  status: status as TurnRecord["status"],
  startedAt: "2027-01-01T08:00:00Z",
  items: texts.map((text, at) => ({
    id: String(at),
    type: at === 0 ? "userMessage" : "agentMessage",
    text,
  })),
});

test("the newest message is shown, and one that is being written stands still", () => {
  const done = turn("completed", "Rain?", "**No** rain");
  expect(lastMessage([done, turn("completed")])?.text).toBe("No rain");
  expect(lastMessage([])).toBeUndefined();

  const asked = turn("inProgress", "And wind?");
  const [question] = asked.items;
  const before = lastMessage([done, asked]);
  const longer = { ...asked, items: [question!, { id: "1", type: "agentMessage", text: "A bi" }] };
  expect(lastMessage([done, longer])).toBe(before);
  expect(before?.text).toBe("And wind?");
});

test("what an assistant does comes before what was said, and what it is for comes last", () => {
  const sent = lastMessage([turn("completed", "Thanks")]);
  expect(previewLine(bot, "running", sent)?.tone).toBe("typing");
  expect(previewLine(bot, "idle", sent)).toEqual({ text: { said: "Thanks" }, icon: "checkDouble" });
  expect(previewLine(bot, "idle", undefined)).toEqual({ text: { said: "Finds things." } });
  expect(previewLine({ ...bot, soulMarkdown: "" }, "idle", undefined)).toBeUndefined();
});

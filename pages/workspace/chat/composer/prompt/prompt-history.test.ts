import type { TurnRecord } from "@zundra/protocol/records/turn";
import { expect, test } from "vitest";
import { PromptHistory } from "./prompt-history.ts";

const turns = ["First", "Second", "Second", " ", "Two\nlines"].map((text, index) => ({
  id: String(index),
  items: [{ id: "q", type: "userMessage", text }],
})) as unknown as TurnRecord[];

test("earlier messages come back one after the other, and the way leads back to the empty draft", () => {
  const history = new PromptHistory();
  expect(history.newer("")).toBeUndefined();
  expect(history.older("", turns)).toBe("Two\nlines");
  // Between lines the arrow keys move the caret.
  expect(history.older("Two\nlines", turns)).toBeUndefined();
  history.leave();
  expect(history.older("Something new", turns)).toBeUndefined();

  const short = turns.slice(0, 3);
  const seen = [history.older("", short), history.older("Second", short)];
  expect([...seen, history.older("First", short)]).toEqual(["Second", "First", "First"]);
  expect([history.newer("First"), history.newer("Second")]).toEqual(["Second", ""]);
  expect(new PromptHistory().older("", [])).toBeUndefined();
});

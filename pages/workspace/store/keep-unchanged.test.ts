import { expect, test } from "vitest";
import { keepUnchanged } from "./keep-unchanged.ts";

const copyOf = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value)) as Value;

const chat = {
  id: "chat",
  turns: [
    { id: "t1", items: [{ id: "i1", text: "Hello", input: { files: ["a", "b"] } }] },
    { id: "t2", items: [{ id: "i2", text: "Wor" }, { id: "i3" }] },
  ],
};

test("what an event brings again unchanged keeps its object", () => {
  expect(keepUnchanged(chat, copyOf(chat))).toBe(chat);

  const grown = copyOf(chat);
  grown.turns[1]!.items[0]!.text = "Work";
  const kept = keepUnchanged(chat, grown);
  expect(kept).toEqual(grown);
  expect(kept.turns[0]).toBe(chat.turns[0]);
  expect(kept.turns[1]!.items[1]).toBe(chat.turns[1]!.items[1]);

  const shifted = { ...chat, turns: [{ id: "t0", items: [] }, ...copyOf(chat.turns)] };
  expect(keepUnchanged(chat, shifted).turns.slice(1)).toEqual(chat.turns);
  expect(keepUnchanged(chat, shifted).turns[2]).toBe(chat.turns[1]);
});

test.each([
  [{ a: 1, b: 2 }, { a: 1 }],
  [{ a: 1 }, { a: 1, b: undefined }],
  [["a", "b"], ["a"]],
  [["a"], { 0: "a" }],
  [{ 0: "a" }, ["a"]],
  [null, {}],
  [{}, null],
])("%o isn't kept for %o", (before, now) => {
  expect(keepUnchanged(before, now)).toStrictEqual(now);
});

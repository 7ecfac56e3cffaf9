import { expect, test } from "vitest";
import { withProgressNote } from "./progress-notes.ts";

const [open, close] = ["<!--zundra:progress-->", "<!--/zundra:progress-->"];

test.each([
  ["a note between its marks", `\n${open} \nReading the plan.\n${close}\n`, "Reading the plan."],
  ["a note that is arriving", `${open}\nReading`, "Reading"],
  ["a note whose last mark is arriving", `${open}\nReading.\n<!--/zun`, "Reading."],
  ["the beginning of the first mark", "<!--zun", ""],
  ["the first mark alone", open, ""],
  ["an answer", "Done.", undefined],
  ["an answer that speaks of the mark", `${open} is a mark`, undefined],
  ["two notes in one", `${open}\nA\n${open}\nB`, undefined],
  ["an answer behind a note", `${open}\nA\n${close}\nDone.`, undefined],
  ["a mark in the middle of a line", `${open}\nA ${close}`, undefined],
])("%s", (_name, text, note) => {
  const item = { type: "agentMessage", status: "inProgress", text };
  const marks = { phase: "commentary", commentaryKind: "progress" };
  expect(withProgressNote(item, "sdk")).toEqual(
    note === undefined ? item : { ...item, text: note, ...marks },
  );
  expect(withProgressNote(item, "acp")).toBe(item);
});

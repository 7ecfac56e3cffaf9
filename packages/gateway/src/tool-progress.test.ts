import { expect, test } from "vitest";
import { readToolResponse, type ToolProgress } from "./tool-progress.ts";

const read = async (text: string, maximumBytes = 1000) => {
  const progress: ToolProgress[] = [];
  const result = await readToolResponse(new Response(text), maximumBytes, (each) =>
    progress.push(each),
  );
  return { progress, result };
};

test("a tool tells its progress before its result, or the result alone", async () => {
  const lines = [{ progress: "half" }, { progress: { picture: 1 } }, { result: { text: "done" } }];
  const text = lines.map((line) => JSON.stringify(line)).join("\n");
  const whole = { progress: ["half", { picture: 1 }], result: { text: "done" } };
  expect(await read(text)).toEqual(whole);
  expect(await read(`${text}\n`)).toEqual(whole);
  const alone = { text: "done", progress: "of the tool's own" };
  expect(await read(JSON.stringify(alone, null, 2))).toEqual({ progress: [], result: alone });
});

test.each([
  ['{"progress":"half"}\n', 1000, "no result"],
  ["<html>", 1000, "no result"],
  [JSON.stringify({ text: "x".repeat(100) }), 50, "too long"],
])("%j is no result", async (text, maximumBytes, message) => {
  await expect(read(text, maximumBytes)).rejects.toThrow(message);
});

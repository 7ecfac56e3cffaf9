import { Readable } from "node:stream";
import { expect, test, vi } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import { LineSplitter, LineTooLongError, readJsonLines } from "./json-lines.ts";

function splitInPieces(text: string, size: number, maximumBytes = 1000): string[] {
  const bytes = Buffer.from(text);
  const splitter = new LineSplitter(maximumBytes);
  const lines: string[] = [];
  for (let start = 0; start < bytes.length; start += size) {
    for (const line of splitter.split(bytes.subarray(start, start + size))) {
      lines.push(line.toString());
    }
  }
  return lines;
}

test("lines come out whole wherever the stream was cut, also within a letter", () => {
  const text = 'über\n\n{"a":1}\r\n日本語\nunfinished';
  for (let size = 1; size <= text.length + 10; size++) {
    expect(splitInPieces(text, size)).toEqual(["über", "", '{"a":1}\r', "日本語"]);
  }
});

test.each([1, 4, 100])("a line may have the maximum and no byte more, in pieces of %i", (size) => {
  expect(splitInPieces("12345678\n", size, 8)).toEqual(["12345678"]);
  expect(() => splitInPieces("123456789\n", size, 8)).toThrow(LineTooLongError);
  expect(() => splitInPieces("123456789", size, 8)).toThrow(LineTooLongError);
});

test("a line of 8 MB in the smallest pieces is no more work than its length", () => {
  const megabytes = 8 * 1024 * 1024;
  const start = workTime();
  const [line] = splitInPieces("x".repeat(megabytes) + "\n", 64, megabytes);
  expect(line).toHaveLength(megabytes);
  // Scanning again at each piece takes minutes.
  expect(workTime() - start).toBeLessThan(5000);
});

test("values arrive in order, other lines apart, and a throwing handler ends the reading", async () => {
  const pieces = ['{"n":1}\nstarting', ' up\n{"n":', "2}\n"].map((text) => Buffer.from(text));
  const onValue = vi.fn<(value: unknown) => void>();
  const onOther = vi.fn<(line: string) => void>();
  await readJsonLines(Readable.from(pieces), { maximumBytes: 100, onValue, onOther });
  expect(onValue.mock.calls).toEqual([[{ n: 1 }], [{ n: 2 }]]);
  expect(onOther.mock.calls).toEqual([["starting up"]]);

  const refuse = vi.fn<() => never>(() => {
    throw new Error("Not like this.");
  });
  const reading = readJsonLines(Readable.from(pieces), { maximumBytes: 100, onValue: refuse });
  await expect(reading).rejects.toThrow("Not like this.");
  expect(refuse).toHaveBeenCalledOnce();
});

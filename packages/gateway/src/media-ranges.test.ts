import { expect, test } from "vitest";
import { type ByteRange, readMediaByteRanges } from "./media-ranges.ts";

const MiB = 1024 * 1024;
const bytes = Buffer.alloc(2 * MiB + 5, "abc");

const read = (change: (range: ByteRange) => Partial<ByteRange> = () => ({}), maximum?: number) =>
  readMediaByteRanges(
    (offset, length, version = "1") => {
      const data = bytes.subarray(offset, offset + length).toString("base64");
      const range = { offset, size: bytes.length, version, data };
      return Promise.resolve({ ...range, ...change(range) });
    },
    new AbortController().signal,
    maximum,
  );

test("a file is put together from its parts", async () => {
  expect((await read()).bytes.equals(bytes)).toBe(true);
});

test.each([
  ["another version", ({ offset }: ByteRange) => ({ version: offset > 0 ? "2" : "1" })],
  ["another size", ({ offset }: ByteRange) => ({ size: bytes.length + offset })],
  ["another place", ({ offset }: ByteRange) => ({ offset: offset + 1 })],
  ["nothing more", ({ offset }: ByteRange) => (offset > 0 ? { data: "" } : {})],
])("%s half-way fails", async (_name, change) => {
  await expect(read(change)).rejects.toThrow("changed");
});

test("a file that is too large is given up at once", async () => {
  await expect(read(undefined, 2 * MiB)).rejects.toThrow("too large");
});

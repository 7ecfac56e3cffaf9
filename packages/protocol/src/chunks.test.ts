import { expect, test } from "vitest";
import { fastCDC } from "./chunks.ts";

const MiB = 1024 * 1024;

/** The same bytes each time, without any pattern. */
function noise(size: number): Uint8Array {
  let state = 1;
  const words = new Int32Array(size / 4).map(() => {
    state = (Math.imul(state, 1664525) + 1013904223) | 0;
    return state ^ (state >>> 15);
  });
  return new Uint8Array(words.buffer);
}

async function* inParts(bytes: Uint8Array, size: number) {
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size);
}

/** The lengths of the pieces, and how each begins. */
async function piecesOf(bytes: Uint8Array, partSize = 100_000) {
  const pieces: { size: number; start: string }[] = [];
  let at = 0;
  for await (const piece of fastCDC(inParts(bytes, partSize), true)) {
    const start = piece.subarray(0, 32).join();
    expect(bytes.subarray(at, at + 32).join()).toBe(start);
    pieces.push({ size: piece.length, start });
    at += piece.length;
  }
  expect(at).toBe(bytes.length);
  return pieces;
}

test("a change at its start leaves the later pieces of a large file as they were", async () => {
  const file = noise(40 * MiB);
  const pieces = await piecesOf(file);
  expect(await piecesOf(file, 3 * MiB)).toEqual(pieces);
  for (const { size } of pieces.slice(0, -1)) {
    expect(size).toBeGreaterThanOrEqual(4 * MiB);
    expect(size).toBeLessThanOrEqual(8 * MiB);
  }
  const known = new Set(pieces.map(({ start }) => start));
  const longer = new Uint8Array(file.length + 3);
  longer.set(file, 3);
  const changed = await piecesOf(longer);
  expect(changed.filter(({ start }) => !known.has(start)).length).toBeLessThan(pieces.length / 2);
});

test("where nothing varies, each piece is as long as it may be", async () => {
  const pieces = await piecesOf(new Uint8Array(20 * MiB));
  expect(pieces.map(({ size }) => size / MiB)).toEqual([8, 8, 4]);
});

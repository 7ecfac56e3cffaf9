import { expect, test } from "vitest";
import { artifactRefKey } from "./artifact-ref.ts";
import { justifiedImageRows, singleImageSize } from "./image-rows.ts";

const heights = { target: 210, min: 128, max: 300 };
const layOut = (ratios: readonly number[], width: number, rows?: typeof heights) =>
  justifiedImageRows(ratios, width, 8, rows).map(
    ({ indexes, height }) => `${indexes.join(" ")} at ${Math.round(height)}`,
  );

test("pictures fill their rows, and the last one isn't left alone", () => {
  expect(layOut([1, 1, 1], 600)).toEqual(["0 1 2 at 185"]);
  expect(layOut([1.57, 1.57, 1.57], 632, heights)).toEqual(["0 1 2 at 131"]);
  expect(layOut([3, 0.5, 1, 1.3, 2], 704, heights)).toEqual(["0 1 at 199", "2 3 4 at 160"]);
  expect(layOut([], 600)).toEqual([]);
});

test("a picture alone is neither larger than it is nor than the window has room", () => {
  expect(singleImageSize(0.5, 704, 2000)).toEqual({ width: 260, height: 520 });
  expect(singleImageSize(2, 704, 300)).toEqual({ width: 300, height: 150 });
  expect(singleImageSize(1, 704, undefined, 300)).toEqual({ width: 220, height: 220 });
});

const sha = "a".repeat(64);
test.each([
  ["file:///private/var/x%20y.png", "/var/x y.png"],
  ["sandbox:/workspace/out/a.png", "out/a.png"],
  ["./out/a.png", "out/a.png"],
  [`/home/ada/artifacts/media/${sha}/${sha}/a.png`, ".zundra-artifacts/a.png"],
  ["C:\\zundra\\artifacts\\1\\2\\a.png", ".zundra-artifacts/a.png"],
  ["/any/ZU-1a-2b.PNG", "zu-1a-2b.png"],
  ["https://example.org/a.png#part", "https://example.org/a.png"],
  ["100%.png", "100%.png"],
  [undefined, ""],
])("%s is %s", (address, key) => {
  expect(artifactRefKey(address)).toBe(key);
});

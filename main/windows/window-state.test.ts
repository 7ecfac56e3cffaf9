import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ManualClock } from "../../tests/doubles/manual-clock.ts";
import { WindowStateStore } from "./window-state.ts";

const bounds = { x: 1, y: 2, width: 300, height: 400 };
const placement = { bounds, fullscreen: false, maximized: true };

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-windows-"));
  file = join(folder, "window-state.json");
});
afterEach(() => rmSync(folder, { recursive: true }));

test("a placement is written once it has stood for a moment, and is there at the next start", async () => {
  writeFileSync(file, "");
  const clock = new ManualClock();
  const store = new WindowStateStore(folder, clock);
  expect(store.get()).toBeNull();
  store.set({ ...placement, maximized: false });
  await clock.pass(179);
  store.set(placement);
  await clock.pass(179);
  expect(new WindowStateStore(folder).get()).toBeNull();
  await clock.pass(1);
  expect(new WindowStateStore(folder).get()).toEqual(placement);
});

test.each([
  ["Unsupported window state.", { version: 2, window: null }],
  ["Unknown window state fields.", { version: 1, window: null, more: 1 }],
  ["Unknown window placement fields.", { version: 1, window: { ...placement, more: 1 } }],
  ["Invalid saved window bounds.", { version: 1 }],
  ["Invalid saved window bounds.", { version: 1, window: { ...placement, maximized: 1 } }],
  [
    "Invalid saved window bounds.",
    { version: 1, window: { ...placement, bounds: { ...bounds, width: 0 } } },
  ],
])("a file that can't be used is refused and kept: %s", (message, content) => {
  const text = JSON.stringify(content);
  writeFileSync(file, text);
  expect(() => new WindowStateStore(folder)).toThrow(message);
  expect(readFileSync(file, "utf8")).toBe(text);
});

import { beforeEach, expect, test } from "vitest";
import { fakeShell, type FakeWindow } from "../../tests/doubles/desktop-shell.ts";
import { type OpenWindow, OpenWindows } from "../open-windows.ts";
import { type CanvasTier, normalizeCanvasTarget } from "./canvas-layout.ts";
import { CanvasOperations } from "./canvas-operations.ts";

const area = { x: 0, y: 0, width: 1920, height: 1080 };
const standard = { x: 340, y: 115, width: 1240, height: 850 };

let window: FakeWindow;
let open: OpenWindow;
let operations: CanvasOperations;

beforeEach(() => {
  window = fakeShell().openWindow({ bounds: standard });
  open = new OpenWindows().add({ window });
  operations = new CanvasOperations(() => [area]);
});

const canvas = (tier?: CanvasTier) => operations.applyCanvasWindowLayout(open, Boolean(tier), tier);
const place = () => [window.bounds.x, window.bounds.width];

test("a canvas widens the window, and takes no more than it gave", () => {
  expect(canvas("reader")).toEqual({ resized: true, targetWidth: 1840, deltaWidth: 600 });
  expect(place()).toEqual([80, 1840]);
  expect(operations.boundsWithoutCanvas(open)).toEqual(standard);
  // Another canvas that needs less leaves the window as it is.
  expect(canvas("compact").resized).toBe(false);
  expect(canvas()).toEqual({ resized: true, targetWidth: 1240, deltaWidth: -600 });
  expect(place()).toEqual([340, 1240]);
  expect(canvas().resized).toBe(false);
});

test("the width that the user gives a widened window comes back with the next canvas of its kind", () => {
  canvas("compact");
  expect(place()).toEqual([284, 1636]);
  window.setBounds({ width: 1536 });
  canvas();
  canvas("stage");
  expect(place()).toEqual([0, 1920]);
  canvas();
  canvas("compact");
  expect(place()).toEqual([340, 1536]);
});

test.each([
  ["in one half of the screen", { x: 0, y: 0, width: 960, height: 1080 }, {}],
  ["maximised", area, { maximized: true }],
  ["full screen", area, { fullScreen: true }],
])("a window %s keeps its size", (_name, bounds, state) => {
  window.setBounds(bounds);
  Object.assign(window.state, state);
  expect(canvas("reader")).toEqual({ resized: false, targetWidth: bounds.width, deltaWidth: 0 });
  expect(canvas().resized).toBe(false);
  expect(window.bounds).toEqual(bounds);
});

test.each([
  ["narrowed to its old width", { width: 1250 }, [80, 1250]],
  ["zoomed to the whole screen", { x: 0, width: 1920 }, [0, 1920]],
  ["moved", { x: 20 }, [20, 1240]],
])("closing the canvas respects a window that was %s meanwhile", (_name, change, expected) => {
  canvas("reader");
  window.setBounds(change);
  canvas();
  expect(place()).toEqual(expected);
});

test("a reset gives the standard size, with room for an open canvas", () => {
  window.setBounds({ x: 5, y: 5, width: 700, height: 600 });
  window.state.maximized = true;
  expect(operations.resetWindowLayout(open, null)).toBe(true);
  expect([window.state.maximized, window.bounds]).toEqual([false, standard]);

  operations.resetWindowLayout(open, { canvasOpen: true, tier: "stage" });
  expect(window.bounds).toEqual({ x: 0, y: 90, width: 1920, height: 900 });
  canvas();
  expect(window.bounds).toEqual({ x: 340, y: 90, width: 1240, height: 900 });

  window.state.fullScreen = true;
  expect(operations.resetWindowLayout(open, null)).toBe(false);
});

test.each([
  [
    { panelWidth: 250, sidebarWidth: 500 },
    { panelWidth: 280, sidebarWidth: 384 },
  ],
  [
    { panelWidth: 150, sidebarWidth: -1 },
    { panelWidth: 600, sidebarWidth: 280 },
  ],
])("panes get widths that can be meant: %j", (widths, expected) => {
  expect(normalizeCanvasTarget({ tier: "reader", ...widths })).toEqual(expected);
});

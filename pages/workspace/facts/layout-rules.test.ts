import { expect, it } from "vitest";
import {
  clampDrawerWidth,
  minChatColumnWidth,
  normalizeStageRatio,
  normalizeStoredSurfaceWidth,
  stageLayout,
} from "./layout-rules.ts";

const html = { kind: "html", mainWidth: 1200, shellWidth: 1700, baseWidthPx: 860 };
const chosen = { userStageWidth: 500, userStageRefWidth: 1500, userStageRatio: 0.6 };

it.each([
  ["what is left beside the chat", html, 776],
  ["its base width before anything is known", { ...html, mainWidth: 0 }, 860],
  ["the user's width in a window of the same size", { ...html, shellWidth: 1532, ...chosen }, 500],
  ["the user's share of a window of another size", { ...html, shellWidth: 1533, ...chosen }, 720],
  [
    "no narrower width that was chosen for reading",
    { ...html, userStageWidth: 500, userStageCustomTier: "reader" },
    776,
  ],
  [
    "a narrower width that was chosen for pages",
    { ...html, userStageWidth: 500, userStageCustomTier: "stage" },
    500,
  ],
  [
    "the width of the widest tab",
    { ...html, kind: "markdown", preserveHighWaterKind: "html" },
    776,
  ],
  ["half the window for reading", { ...html, kind: "markdown" }, 710],
  ["little in a small window", { kind: "schedule", mainWidth: 700, baseWidthPx: 100 }, 252],
  ["not too much in a small window", { kind: "schedule", mainWidth: 700, baseWidthPx: 900 }, 385],
])("gives the canvas %s", (_name, request, width) => {
  expect(stageLayout(request)).toBe(width);
});

it("reads stored sizes, and none that make no sense", () => {
  expect([0.93, 0.1, 0.95, 0.61234567, null].map(normalizeStageRatio)).toEqual([
    0.9,
    0.12,
    null,
    0.6123,
    null,
  ]);
  expect(
    [220, 5000, 199, "500"].map((width) => normalizeStoredSurfaceWidth("stage", width)),
  ).toEqual([600, 4096, null, null]);
  expect([250, 700, 100].map((width) => clampDrawerWidth(width))).toEqual([320, 560, 396]);
  expect([860, 700, 800, 0].map(minChatColumnWidth)).toEqual([380, 315, 340, 380]);
});

import { expect, it } from "vitest";
import { changedFileCounts, countChangedFiles } from "./changed-files.ts";

const change = (...paths: string[]) => ({
  type: "fileChange",
  changes: paths.map((path) => ({ path })),
});

const turns = [
  { id: "1", items: [change("a")] },
  { id: "2", checkpoint: { files: [{ relativePath: "a" }, { path: " b " }, { path: "" }] } },
  {
    id: "3",
    touchedDevices: ["laptop"],
    items: [
      { id: "x", tool: "mcp__device__device_fs_move", arguments: { toPath: "c", path: "" } },
      { type: "collaborationAgent", items: [change("d", "a")] },
      { id: "y", name: "device_fs_write" },
      { id: "z", name: "device_fs_read", arguments: { path: "e" } },
    ],
  },
];

it("counts a file once, however often and wherever it was changed", () => {
  expect(countChangedFiles(turns)).toBe(5);
});

it("doesn't count what was refused or never came about", () => {
  const statuses = ["declined", "interrupted", "completed"];
  const items = statuses.map((status) => ({ ...change(status), status }));
  expect(countChangedFiles([{ id: "1", items }])).toBe(1);
});

it("knows a file by its whole path and by that in the chat's folder", () => {
  const checkpoint = { files: [{ path: "/garden/a", relativePath: "a" }] };
  expect(countChangedFiles([{ id: "1", checkpoint, items: [change("/garden/a")] }])).toBe(1);
});

it("counts from a turn on, and what a device changed untold when nothing else is known", () => {
  expect(countChangedFiles(turns, "2")).toBe(5);
  expect(countChangedFiles([{ id: "4", touchedDevices: ["laptop"] }], "4")).toBe(1);
  expect(countChangedFiles(turns, "unknown")).toBe(0);
  expect(countChangedFiles([])).toBe(0);
  expect([...changedFileCounts(turns).values()]).toEqual([5, 5, 4]);
});

import { expect, test } from "vitest";
import type { CanvasItem } from "../../facts/artifacts/canvas-item.ts";
import { projectKindIcon } from "../../facts/icons/project-kind-icon.ts";
import { chatProjectContext } from "../../store/projects/chat-project-context.ts";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import { recentChangedFiles } from "./recent-changed-files.ts";

const web = { id: "web", name: "Website", cwd: "/p/web", createdAt: "" };
const snapshot = (fields: object) =>
  ({
    chat: null,
    config: { scope: "folder", cwd: "/p/web/" },
    projects: [web],
    projectId: null,
    module: "code",
    ...fields,
  }) as unknown as WorkspaceSnapshot;
const removed = { ...web, state: "removed" };

test.each([
  ["the folder of a project", {}, "Website"],
  ["a folder in the other module", { module: "work" }, "web"],
  [
    "a chat of a removed project",
    { chat: { scope: "folder", cwd: "/p/web" }, projects: [removed] },
    "web",
  ],
  ["no folder", { config: { scope: "scratch", cwd: null } }, undefined],
  ["a chosen project", { config: { scope: "scratch", cwd: null }, projectId: "web" }, "Website"],
])("%s is told by its name", (_what, fields, name) => {
  expect(chatProjectContext(snapshot(fields))?.name).toBe(name);
});

const item = (filePath: string, more: Partial<CanvasItem> = {}) =>
  ({ id: filePath, kind: "code", title: "", filePath, ...more }) as CanvasItem;

test("a file is listed once, as it was changed last, and not when it was only read", () => {
  const files = recentChangedFiles(
    [
      item("/p/web/a.ts"),
      item("/p/web/src/b.ts", { title: "Better b" }),
      item("/p/web/c.ts", { history: "read" }),
      item("/private/var/x/zundra/artifacts/media/1.png"),
      item("/p/web/A.ts"),
    ],
    "/p/web",
  );
  expect(files.map(({ label, detail }) => [label, detail])).toEqual([
    ["A.ts", undefined],
    ["src/b.ts", "Better b"],
  ]);
});

test("icons tell where a project lies", () => {
  expect([{}, { cwd: "GIT://x" }, { kind: "cloud", cwd: "git://x" }].map(projectKindIcon)).toEqual([
    "folder",
    "github",
    "cloud",
  ]);
});

import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ProjectStore } from "./project-store.ts";

let root: string;
let folder: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "projects-")));
  folder = join(root, "site");
  mkdirSync(folder);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test("a folder is one project, however it is reached, and keeps its identity while it is hidden", () => {
  const store = new ProjectStore(root);
  symlinkSync(folder, join(root, "link"));
  const project = store.add(join(root, "link"));
  expect(project).toMatchObject({ name: "site", cwd: folder });
  expect(store.add(folder)).toEqual(project);
  store.rename(project.id, `  ${"n".repeat(200)}  `);
  store.setState(project.id, "archived");
  expect([store.list(), store.list(true)[0]?.state]).toEqual([[], "archived"]);

  const reopened = new ProjectStore(root);
  expect(reopened.add(folder)).toEqual({ ...project, name: "n".repeat(120) });
  expect(reopened.trackInactiveFolder("/gone/away/", "removed")).toMatchObject({
    id: "folder:/gone/away/",
    name: "away",
    state: "removed",
  });
  expect([reopened.remove(project.id), reopened.remove(project.id)]).toEqual([true, false]);
});

test("refuses what is no folder, no name or no project", () => {
  const store = new ProjectStore(root);
  for (const path of ["site", join(root, "none"), `${folder}\0`]) {
    expect(() => store.add(path)).toThrow("Choose an existing project folder.");
  }
  expect(() => store.get("none")).toThrow("Project not found.");
  expect(() => store.rename(store.add(folder).id, " ")).toThrow("A project name is required.");
});

test.each([
  ["cut", '{"version":1,"projects":['],
  ["newer", '{"version":2,"projects":[]}'],
  ["damaged", '{"version":1,"projects":[{"id":"a","cwd":"/a"}]}'],
])("a %s file is reported and stays as it is", (_name, text) => {
  const path = join(root, "projects.json");
  writeFileSync(path, text);
  expect(() => new ProjectStore(root)).toThrow("the original file was preserved");
  expect(readFileSync(path, "utf8")).toBe(text);
});

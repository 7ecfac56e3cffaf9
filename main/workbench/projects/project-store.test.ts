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
import type { DamagedFileError } from "@zundra/system/damaged-file";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ProjectStore } from "./project-store.ts";

let root: string;
let folder: string;
let problems: DamagedFileError[];
const openStore = () =>
  new ProjectStore(root, (problem) => problems.push(problem as DamagedFileError));
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "projects-")));
  folder = join(root, "site");
  mkdirSync(folder);
  problems = [];
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test("a folder is one project, however it is reached, and keeps its identity while it is hidden", () => {
  const store = openStore();
  symlinkSync(folder, join(root, "link"));
  const project = store.add(join(root, "link"));
  expect(project).toMatchObject({ name: "site", cwd: folder });
  expect(store.add(folder)).toEqual(project);
  store.rename(project.id, `  ${"n".repeat(200)}  `);
  store.setState(project.id, "archived");
  expect([store.list(), store.list(true)[0]?.state]).toEqual([[], "archived"]);

  const reopened = openStore();
  expect(reopened.add(folder)).toEqual({ ...project, name: "n".repeat(120) });
  expect(reopened.trackInactiveFolder("/gone/away/", "removed")).toMatchObject({
    id: "folder:/gone/away/",
    name: "away",
    state: "removed",
  });
  expect([reopened.remove(project.id), reopened.remove(project.id)]).toEqual([true, false]);
});

test("refuses what is no folder, no name or no project", () => {
  const store = openStore();
  for (const path of ["site", join(root, "none"), `${folder}\0`]) {
    expect(() => store.add(path)).toThrow("Choose a project folder that exists.");
  }
  expect(() => store.get("none")).toThrow("Project not found.");
  expect(() => store.rename(store.add(folder).id, " ")).toThrow("A project name is required.");
});

test.each([
  ["cut", '{"version":1,"projects":['],
  ["newer", '{"version":2,"projects":[]}'],
  ["damaged", '{"version":1,"projects":[{"id":"a","cwd":"/a"}]}'],
])("a %s file is kept aside, and the list begins empty", (_name, text) => {
  writeFileSync(join(root, "projects.json"), text);
  expect(openStore().list(true)).toEqual([]);
  expect(readFileSync(problems[0]?.keptAs ?? "", "utf8")).toBe(text);
});

import { expect, test } from "vitest";
import {
  changedFilesOfChat,
  fileChangeForPath,
  htmlPageForResources,
  filesGoneUntold,
} from "./file-changes.ts";
import type { ChangingChat } from "./file-changes.ts";

const change = (path: string, diff: string, more = {}) => ({
  type: "fileChange",
  changes: [{ path, diff, kind: "update", ...more }],
});
const chatOf = (...turns: object[][]) => ({
  cwd: "/p",
  turns: turns.map((items, index) => ({ id: `t${index}`, items })),
});

test("the latest change of a file is found by its path, or by the name that an agent gave", () => {
  const helper = { type: "collaborationAgent", items: [change("/p/src/b.ts", "+helper")] };
  const chat = chatOf(
    [change("/p/src/a.ts", "+one"), change("/p/src/a.ts", "@@\n one\n+two")],
    [{ ...change("/p/src/a.ts", "+refused"), status: "declined" }, helper],
    [change("/q/a.ts", "+other")],
  );
  const merged = { path: "/p/src/a.ts", diff: "+one\n+two", reconstructedContent: "one" };
  expect(fileChangeForPath(chat, "/p/src/a.ts")).toEqual(merged);
  expect(fileChangeForPath(chat, "src/A.ts")).toEqual(merged);
  expect(fileChangeForPath(chat, ".../a.ts")?.path).toBe("/q/a.ts");
  expect(fileChangeForPath(chat, "b.ts")?.diff).toBe("+helper");
  expect(fileChangeForPath(chat, "/p/c.ts")).toBeNull();
});

test("a change without a path is skipped", () => {
  const odd = { type: "fileChange", status: "completed", changes: [{ kind: "add" }, null] };
  const chat = chatOf([odd, { ...change("b.ts", "+b"), status: "completed" }]);
  expect([...changedFilesOfChat(chat as ChangingChat).keys()]).toEqual(["/p/b.ts"]);
});

test("for a copy among the artifacts the user's own file is found", () => {
  const copy = "/data/zundra/artifacts/a.html";
  const chat = chatOf([change("/p/a.html", "+one")], [change(copy, "+two")]);
  expect(fileChangeForPath(chat, copy)).toMatchObject({ path: "/p/a.html", diff: "+two" });
});

test("resources belong to the nearest page, if there is only one", () => {
  const pages = ["index.html", "site/index.html", "site/a/one.html", "site/a/two.html"];
  const chat = chatOf(pages.map((path) => change(path, "")));
  expect(htmlPageForResources(chat, ["site/app.js", "/p/site/x/a.png", "notes.md"])).toBe(
    "/p/site/index.html",
  );
  expect(htmlPageForResources(chat, ["site/a/app.js"])).toBeNull();
  expect(htmlPageForResources(chat, ["site/app.js", "app.js"])).toBeNull();
  const deleted = chatOf([
    change("index.html", ""),
    change("index.html", "", { kind: { type: "delete" } }),
  ]);
  expect(htmlPageForResources(deleted, ["app.js"])).toBeNull();
});

const file = (relativePath: string, kind: "delete" | "add") => ({
  path: `/w/${relativePath}`,
  relativePath,
  kind,
  beforeHash: null,
  afterHash: null,
});

test("files that went without a word are known by the checkpoint", () => {
  const files = [file("notes.txt", "delete"), file("told.txt", "delete"), file("new.txt", "add")];
  const items = [{ type: "fileChange", changes: [{ path: "/w/told.txt", kind: "delete" }] }];
  const checkpoint = { turnId: "1", createdAt: "", files };
  expect(filesGoneUntold({ items, checkpoint })).toEqual(["notes.txt"]);
});

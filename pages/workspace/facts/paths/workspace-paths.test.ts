import { expect, test } from "vitest";
import {
  isPreviewResource,
  isQaPath,
  normalizeWorkspacePath,
  pathInList,
  previewProjectByRoot,
  previewProjectForPath,
  resolveChatPath,
} from "./workspace-paths.ts";

test.each([
  ["/private/var/folders/a/./b/../c", "/var/folders/a/c"],
  ["a/../../b", ""],
  ["C:\\code\\a.txt", "C:/code/a.txt"],
  ["/tmp/zundra-cloud-lease-a1/workspace/src/main.ts", "src/main.ts"],
  ["/private/tmp/zundra-cloud-lease-a1/workspace/../x", ""],
  [" Zundra-Attachment:../x ", "Zundra-Attachment:../x"],
  ["a\nb", ""],
])("%j is compared as %j", (path, normal) => {
  expect(normalizeWorkspacePath(path)).toBe(normal);
});

test.each([
  ["src/a.ts", "/p", "/p/src/a.ts"],
  ["src/a.ts", "cloud://w", "src/a.ts"],
  ["/q/a.ts", "/p", "/q/a.ts"],
  ["", "/p", ""],
])("%j in a chat of %s is %j", (path, cwd, resolved) => {
  expect(resolveChatPath(path, cwd)).toBe(resolved);
});

test("what can't be a path is in no list, and left-over checks are known", () => {
  expect(pathInList(["/p/a/../b", "../x"], "/p//b")).toBe(true);
  expect(pathInList(["../x"], "../x")).toBe(false);
  expect(isQaPath("/p/.zundra-qa/a.png")).toBe(true);
  expect(isQaPath("/p/x.zundra-qa/a.png")).toBe(false);
});

test.each([
  ["/p/site/app.js", ["/p/index.html"], true],
  ["/p/site/app.js", ["/p/site/index.html"], false],
  ["/p/node_modules/x/app.js", [], false],
  ["/p/notes.md", [], false],
  ["/pq/app.js", [], false],
])("does the preview of /p serve %s beside %j?", (path, entries, expected) => {
  expect(isPreviewResource("/p/", path, entries)).toBe(expected);
});

test("the deepest preview has the first claim on a file", () => {
  const outer = { root: "/p", title: "Outer", entryPaths: ["/p/index.html"] };
  const inner = { root: "/p/inner", title: "Inner", entryPaths: [] };
  const previews = [outer, inner];
  expect(previewProjectForPath(previews, "/p/inner/app.js")).toBe(inner);
  expect(previewProjectForPath(previews, "/p/index.html", true)).toBe(outer);
  expect(previewProjectForPath(previews, "/p/inner/app.js", true)).toBeUndefined();
  expect(previewProjectByRoot(previews, "inner", "/p")).toBe(inner);
  expect(previewProjectByRoot(previews, "p")).toBeUndefined();
});

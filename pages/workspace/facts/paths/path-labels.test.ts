import { expect, test } from "vitest";
import { pathDisplayLabel, runtimePathDisplay } from "./path-labels.ts";

const cwd = "/Users/me/proj";

const uuid = "0f8fad5b-d9cb-469f-a165-70867728950e";

test.each([
  ["/Users/me/proj/src/main.ts", "src/main.ts", "src/main.ts"],
  [
    "/Users/me/proj/a/folder/whose/path/is/too/long/for/a/line.ts",
    "line.ts",
    "a/folder/whose/path/is/too/long/for/a/line.ts",
  ],
  ["/Users/me/proj/", "proj", "proj"],
  ["/Users/me/notes.md", "notes.md", "~/notes.md"],
  ["/tmp/zundra-cloud-lease-1/workspace", "Workspace", "Workspace"],
  [`/data/zundra/workspaces/${uuid}/a.txt`, "a.txt", "a.txt"],
  [`/data/zundra/artifacts/media/${"a".repeat(64)}/b.png`, "b.png", "b.png"],
  [`/data/zundra/runtime/sdk/${uuid}/log/a.txt`, "a.txt", "runtime/sdk/log/a.txt"],
  [`/data/${uuid}`, "data", `/data/${uuid}`],
  [
    "/tmp/zundra-cloud-lease-1/profile/zundra/acp/x/.gemini/config/skills/web-pages/SKILL.md",
    "web pages",
    "Zundra skills / web pages",
  ],
])("%s is called %s", (path, short, display) => {
  expect(pathDisplayLabel(path, cwd)).toEqual({ short, display });
});

test("paths of Windows are told like all others", () => {
  const path = String.raw`C:\work\src\main.ts`;
  expect(pathDisplayLabel(path, String.raw`C:\work`).display).toBe("src/main.ts");
  expect(runtimePathDisplay(path)).toBe(path);
});

import { describe, expect, it } from "vitest";
import { workTime } from "../../../tests/work-time.ts";
import {
  chatInProject,
  classifyRuntimePath,
  isAbsolutePath,
  isPortablePath,
  mediaToolDefinition,
  normalizeProjectPath,
  pathBaseName,
  portableName,
  projectForChat,
  skillNameOfPath,
  validRelativeLinkTarget,
} from "./paths.ts";

it.each([
  ["a/b.txt", true],
  ["console", true],
  ["报告/x", true],
  ["", false],
  ["/a", false],
  ["a//b", false],
  ["a/../b", false],
  ["a\\b", false],
  ["a\u0001", false],
  ["a.", false],
  ["dir/CON.txt", false],
  ["x".repeat(4097), false],
])("portable path %j: %s", (path, expected) => {
  expect(isPortablePath(path)).toBe(expected);
});

it.each([
  [".two  blanks.txt", ".two  blanks.txt"],
  ["Re: What's new?.pdf", "Re What's new .pdf"],
  ["Taxes 2026/27.", "Taxes 2026 27"],
  ["con.txt", "_con.txt"],
  ["?", "file"],
  [`${"报".repeat(120)}.pdf`, `${"报".repeat(77)}.pdf`],
  [`${"🙂".repeat(130)}.png`, `${"🙂".repeat(58)}.png`],
])("a file named %j is %j on every system", (name, expected) => {
  expect(portableName(name, "file")).toBe(expected);
  expect(isPortablePath(expected)).toBe(true);
});

it.each([
  ["sub/l", "../x", true],
  ["sub/l", "./", true],
  ["l", "./", false],
  ["sub/l", "../../x", false],
  ["sub/l", "/x", false],
  ["sub/l", "", false],
  ["sub/l", "c:x", false],
  ["sub/l", "a\\b", false],
])("a link at %s to %s: %s", (link, target, expected) => {
  expect(validRelativeLinkTarget(link, target)).toBe(expected);
});

it.each([
  ["/private/var/folders/x/", "/var/folders/x"],
  ["/private/var", "/var"],
  ["/private/variable", "/private/variable"],
  ["/private/tmp/x", "/private/tmp/x"],
  ["/", "/"],
  ["//", "/"],
  ["C:\\code\\", "C:\\code"],
])("compares %s as %s", (path, expected) => {
  expect(normalizeProjectPath(path)).toBe(expected);
});

it("tells absolute paths of every system", () => {
  expect(["/a", "C:\\a", "c:/", "\\\\server\\share"].every(isAbsolutePath)).toBe(true);
  expect(["a/b", "C:a", "\\\\server", "", null].some(isAbsolutePath)).toBe(false);
});

it("names a path by its last segment", () => {
  expect(["/a/b/", "C:\\a\\b", "//", null].map(pathBaseName)).toEqual(["b", "b", "//", ""]);
});

describe("a chat belongs to", () => {
  const chat = { scope: "folder", cwd: "/code/a", projectId: "p" };
  const project = { id: "p", cwd: "/code/a" };

  it.each([
    ["the project whose folder it works in", chat, project, true],
    ["no project without a folder", { ...chat, scope: "scratch" }, project, false],
    ["its project in the cloud, wherever it works", chat, { id: "p", kind: "cloud" }, true],
    ["its project with replicas", chat, { id: "p", cwd: "/b", replicas: [] }, true],
    [
      "its project's workspace",
      { ...chat, workspaceId: "w" },
      { id: "p", defaultWorkspaceId: "w" },
      true,
    ],
    ["no project for want of a workspace", chat, { id: "p", cwd: "/b" }, false],
    ["the project of its folder", { ...chat, projectId: "q" }, project, true],
    [
      "its own project alone in the work module",
      { ...chat, projectId: "q", module: "work" },
      project,
      false,
    ],
  ])("%s", (_name, chat, project, expected) => {
    expect(chatInProject(chat, project)).toBe(expected);
  });

  it("the project that it names before the one whose folder it shares", () => {
    const projects = [{ id: "q", cwd: "/code/a" }, project];
    expect(projectForChat(chat, projects)?.id).toBe("p");
    expect(projectForChat({ ...chat, projectId: "gone" }, projects)?.id).toBe("q");
  });
});

const lease = "/tmp/zundra-cloud-lease-1";
const local = "/home/me/runtime/zundra/acp/1/chat/profile";

it.each([
  [`${lease}/workspace/.zundra-inputs/ab-12.mp3`, { kind: "artifact", name: "Audio attachment" }],
  [`${local}/.zundra-inputs/ab-12.MP3`, { kind: "artifact", name: "Document attachment" }],
  [
    `${local}/.gemini/config/skills/make-slides/ref/a.md`,
    { kind: "skill", name: "make slides", leaf: "a.md" },
  ],
  [
    `${lease}/profile/zundra/acp/c/.gemini/antigravity-cli/builtin/skills/x`,
    { kind: "skill", name: "x" },
  ],
  [`${local}/.gemini/antigravity-cli/brain/1/plan.md`, { kind: "artifact", name: "plan.md" }],
  ["/home/me/.gemini/antigravity-cli/brain/1/", { kind: "artifact", name: "Result" }],
  ["/home/me/plan.md", undefined],
])("shows %s by a friendly name", (path, expected) => {
  expect(classifyRuntimePath(path)).toEqual(expected);
});

it.each([
  ["/home/me/.codex/skills/pdf/SKILL.md", "pdf"],
  ["/home/me/.codex/skills/.system/creator/SKILL.md", "creator"],
  ["/data/plugin-skills/browser-qa/ref/a.md", "browser-qa"],
  ["/home/me/skills/pdf/SKILL.md", "pdf"],
  ["/home/me/game/src/skills/melee/sword.ts", undefined],
  ["/x/.system-skills/skills/system/run-workflow/SKILL.md", undefined],
  [`/x/skills/zundra-account-${"a1".repeat(20)}/SKILL.md`, undefined],
])("skill of %s", (path, expected) => {
  expect(skillNameOfPath(path)).toBe(expected);
});

it("tells the definitions of our tools from their folder", () => {
  const folder = "/home/me/runtime/zundra/sdk/1/chat/mcp";
  expect(mediaToolDefinition(`${folder}/zundra_tools`)).toEqual({});
  expect(mediaToolDefinition(`${folder}/zundra_tools/web_search.json`)).toEqual({
    tool: "web_search",
  });
  expect(mediaToolDefinition(`${folder}/github/list.json`)).toBeUndefined();
  expect(mediaToolDefinition("/home/me/zundra_tools/keys.txt")).toBeUndefined();
});

it.each(["/runtime/zundra/acp/", "/tmp/zundra-cloud-lease-", "skills/", "/", "a"])(
  "reads a megabyte of %j soon",
  (piece) => {
    const path = piece.repeat(1_000_000 / piece.length);
    const started = workTime();
    classifyRuntimePath(path);
    skillNameOfPath(path);
    mediaToolDefinition(path);
    normalizeProjectPath(path);
    expect(workTime() - started).toBeLessThan(4000);
  },
);

import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { afterEach, beforeEach, expect, test } from "vitest";
import { repositoryFolder } from "./branches.ts";
import { folderFiles } from "./folder-files.ts";
import { WorkingFolders } from "./working-folders.ts";

let home: string;
let repository: string;
let chats: Partial<ChatSummary>[];
let shared: string[];
let projects: ProjectRecord[];
let folders: WorkingFolders;

const inGit = (folder: string, ...args: string[]) =>
  execFileSync("git", ["-C", folder, "-c", "user.name=A", "-c", "user.email=a@b.c", ...args]);

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "folders-")));
  repository = join(home, "work");
  mkdirSync(join(repository, "docs"), { recursive: true });
  writeFileSync(join(repository, "docs/read.md"), "hello\n");
  inGit(repository, "init", "-q", "-b", "main");
  inGit(repository, "add", ".");
  inGit(repository, "commit", "-qm", "First");
  inGit(repository, "branch", "other");
  chats = [];
  projects = [];
  shared = [];
  const addProject = (cwd: string, name = "Garden") => {
    const project = { id: cwd, name, cwd, createdAt: "" };
    projects.push(project);
    return project;
  };
  addProject(repository);
  folders = new WorkingFolders({
    root: home,
    workspaceDirectory: join(home, "workspaces"),
    chats: () => chats as ChatSummary[],
    isBusy: (chatId) => chatId === "busy",
    projects: () => projects,
    sharedFolders: () => shared,
    addProject,
  });
});

afterEach(() => rmSync(home, { recursive: true, force: true }));

test("a branch is switched, unless an agent works in the folder", async () => {
  chats = [{ id: "busy", cwd: join(repository, "docs") }];
  await expect(folders.switchBranch(repository, "other")).rejects.toThrow("[zundra:git-busy]");
  chats = [{ id: "free", cwd: repository }];
  expect(await folders.switchBranch(repository, "other")).toMatchObject({
    current: "other",
    cwd: repository,
  });
  await expect(folders.switchBranch(repository, "--force")).rejects.toThrow("[zundra:git-branch]");
});

test("who ends the program waits for a switch that has begun", async () => {
  const switching = folders.switchBranch(repository, "other");
  await folders.stop();
  expect(inGit(repository, "branch", "--show-current").toString()).toBe("other\n");
  await switching;
});

test("a new branch gets a folder and a project of its own, and is found there again", async () => {
  const made = await folders.createWorktree(repository, "feature/login");
  const project = { cwd: made.cwd, name: "Garden (login)" };
  expect(made).toMatchObject({ current: "feature/login", project });
  const next = await folders.createWorktree(made.cwd as string, "next");
  expect(next).toMatchObject({ project: { name: "Garden (next)" } });
  expect(made.cwd).toMatch(/worktrees\/login-[0-9a-f]{8}$/);
  expect(await repositoryFolder(made.cwd as string)).toBe(join(repository, ".git"));
  expect(await repositoryFolder(repository)).toBeUndefined();
  await expect(folders.createWorktree(repository, "feature/login")).rejects.toThrow("git-branch]");

  const found = await folders.switchBranch(repository, "feature/login");
  expect(found.cwd).toBe(made.cwd);
  rmSync(made.cwd as string, { recursive: true });
  await expect(folders.switchBranch(repository, "feature/login")).rejects.toThrow("git-worktree]");
});

test("only folders of projects and chats, and shared ones, can be named", async () => {
  expect((await folders.branches(repository)).branches).toEqual(["main", "other"]);
  await expect(folders.branches(join(repository, "docs"))).rejects.toThrow("[zundra:git-folder]");
  expect(() => folders.workspaceRoot(home)).toThrow("Choose a project folder that exists.");
  shared = [join(repository, "docs")];
  expect((await folders.branches(join(repository, "docs"))).current).toBe("main");
});

test("a listing runs nothing that the repository names", async () => {
  const trace = join(home, "trace");
  inGit(repository, "config", "core.fsmonitor", `touch ${trace}; false`);
  await folders.branches(repository);
  expect(existsSync(trace)).toBe(false);
});

test("files that are called like the query come first, the shortest before others", async () => {
  for (const path of ["read.md", "readme.md", "docs/thread.txt", ".read"]) {
    writeFileSync(join(repository, path), "");
  }
  const found = ["read.md", "docs/read.md", "readme.md", "docs/thread.txt"];
  expect((await folderFiles(repository, "read")).toSorted()).toEqual(found.toSorted());
  expect((await folderFiles(repository, "read"))[0]).toBe("read.md");
});

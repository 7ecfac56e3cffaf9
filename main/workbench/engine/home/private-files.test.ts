import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { changePrivateJson, forgetHomes, inspectFilePath, privateHome } from "./private-files.ts";

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-home-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
});

const place = { version: "1.5.9", chatId: "chat", cwd: "/work" };
const open = (more = {}) => privateHome(root, { ...place, ...more });

test("each folder, account and version has a home of its own, which stays", async () => {
  const googleAccountId = "a".repeat(24);
  const others = [{ cwd: "/other" }, { googleAccountId }, { version: "1.5.27" }, { chatId: "b" }];
  const homes = await Promise.all([{}, ...others, {}].map(open));
  expect(new Set(homes).size).toBe(5);
  await expect(open({ chatId: "../b" })).rejects.toThrow("Invalid Zundra conversation identity.");
});

test("the engine may move its skills within its home, and nobody may move anything out of it", async () => {
  const gemini = join(await open(), ".gemini");
  const skills = join(gemini, "antigravity-cli/skills");
  rmSync(skills, { recursive: true });
  symlinkSync("../config/skills", skills);
  await expect(open()).resolves.toBeDefined();

  rmSync(skills);
  symlinkSync(root, skills);
  await expect(open()).rejects.toThrow("Zundra's private skills folder was redirected.");
  renameSync(join(gemini, "config"), join(root, "config"));
  symlinkSync(join(root, "config"), join(gemini, "config"));
  await expect(open()).rejects.toThrow("Zundra's private agent folder was redirected.");
});

test("a path is where a writer would end, or can't be told", () => {
  mkdirSync(join(root, "real"));
  symlinkSync("real", join(root, "link"));
  symlinkSync("/nowhere", join(root, "lost"));
  expect(inspectFilePath(join(root, "link/new/a.txt"))).toBe(join(root, "real/new/a.txt"));
  expect(() => inspectFilePath(join(root, "lost"))).toThrow("could not resolve");
  expect(() => inspectFilePath(join(root, "lost/a.txt"))).toThrow("could not resolve");
});

test("what somebody writes at the same moment is not lost", async () => {
  const path = join(root, "a.json");
  let isFirst = true;
  await changePrivateJson(path, (value) => {
    // As if the user had saved the file while ours was being written.
    if (isFirst) writeFileSync(path, '{"theirs":1}');
    isFirst = false;
    return { ...value, ours: 1 };
  });
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ theirs: 1, ours: 1 });
});

test("a chat is forgotten in every version, and nobody else with it", async () => {
  const homes = ["1.5.9/gone", "1.5.20/gone", "1.5.20/stays", "other/gone"];
  for (const home of homes) mkdirSync(join(root, "acp", home, "home"), { recursive: true });
  await forgetHomes(root, (chatId) => chatId === "gone");
  const left = homes.filter((home) => existsSync(join(root, "acp", home)));
  expect(left).toEqual(["1.5.20/stays", "other/gone"]);
});

import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createChatWorkspace } from "./chat-workspace.ts";

const chatId = "0123abcd-4567-4000-8000-0123456789ab";
const date = new Date(2026, 0, 5, 23, 59);
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "workspaces-"));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test("a chat's folder has its day and the start of its id, and never is one that exists", () => {
  const make = () => basename(createChatWorkspace(join(root, "new"), { chatId, date }));
  expect([make(), make()]).toEqual(["2026-01-05-0123ab", "2026-01-05-0123abcd"]);
  while (readdirSync(join(root, "new")).length < 14) make();
  expect(make).toThrow("without replacing existing files");
  expect(() => createChatWorkspace(root, { chatId: chatId.toUpperCase() })).toThrow(
    "Invalid chat identity.",
  );
});

test("a link in the place of the folder is refused", () => {
  mkdirSync(join(root, "elsewhere"));
  symlinkSync(join(root, "elsewhere"), join(root, "link"));
  expect(() => createChatWorkspace(join(root, "link"), { chatId })).toThrow("was redirected");
  expect(readdirSync(join(root, "elsewhere"))).toEqual([]);
});

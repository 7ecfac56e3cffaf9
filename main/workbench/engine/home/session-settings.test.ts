import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { PermissionRules } from "@zundra/protocol/records/extensions";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import type { SettingsTurn } from "./records.ts";
import { sessionSettings } from "./session-settings.ts";

let home: string;
let path: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "zundra-home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  path = join(home, ".gemini/antigravity-cli/settings.json");
  mkdirSync(dirname(path), { recursive: true });
});

const turn = (given: Partial<SettingsTurn> = {}): SettingsTurn => ({
  permission: "ask",
  executionMode: "default",
  readOnly: false,
  ...given,
});
const prepare = (given: Partial<SettingsTurn> = {}, urlContext = true) =>
  sessionSettings(home, turn(given), { googleSearch: true, urlContext });
const settings = () =>
  JSON.parse(readFileSync(path, "utf8")) as { permissions: Partial<PermissionRules> };
const write = (value: object) => writeFileSync(path, JSON.stringify(value));
const rules = (given: Partial<PermissionRules>): PermissionRules => ({
  allow: [],
  ask: [],
  deny: [],
  ...given,
});

test("what the user has written into the engine's settings survives every turn", async () => {
  const own = { allow: ["mcp(a/*)"], deny: ["command(rm)"], theirs: 1 };
  write({ theme: "dark", historySize: 9, permissions: own });
  await prepare({ permissionRules: rules({ allow: ["read_file(*)"], deny: ["command(rm)"] }) });
  expect(settings()).toMatchObject({
    theme: "dark",
    historySize: 0,
    toolPermission: "request-review",
    permissions: {
      allow: ["mcp(a/*)", "read_file(*)"],
      deny: ["command(rm)", "unsandboxed(*)"],
      theirs: 1,
    },
  });

  const changed = settings();
  changed.permissions.allow?.push("command(ls)");
  write(changed);
  await prepare({ permission: "full", permissionRules: rules({}) });
  expect(settings().permissions).toEqual({
    allow: ["mcp(a/*)", "command(ls)"],
    deny: ["command(rm)"],
    theirs: 1,
  });
});

test("what the program forbids goes when it is allowed again, and is never written twice", async () => {
  expect((await prepare({}, false)).deny).toHaveLength(3);
  const first = readFileSync(path, "utf8");
  await prepare({}, false);
  expect(readFileSync(path, "utf8")).toBe(first);
  expect((await prepare({ permission: "full" })).deny).toEqual([]);
});

test("a turn that knows of no rules leaves those of the last one in force", async () => {
  await prepare({ permissionRules: rules({ allow: ["mcp(*)"], deny: ["command(rm)"] }) });
  expect(await prepare()).toMatchObject({
    allow: ["mcp(*)"],
    deny: ["command(rm)", "unsandboxed(*)"],
  });
  expect(await prepare({ permissionRules: rules({}) })).toMatchObject({ allow: [] });
});

test.each([
  [{ permission: "edit" }, "accept-edits", "request-review", "asks-for-review"],
  [{ permission: "edit", readOnly: true }, "", "request-review", "asks-for-review"],
  [{ permission: "full" }, "", "always-proceed", "always-proceed"],
  [{ permission: "full", executionMode: "plan" }, "", "request-review", "asks-for-review"],
] as const)("%j lets the engine do no more", async (given, agentMode, tools, artifacts) => {
  await prepare(given);
  expect(settings()).toMatchObject({
    agentMode,
    toolPermission: tools,
    artifactReviewPolicy: artifacts,
    modelProvider: "gemini",
  });
});

test("rules that can't be read stop the turn, and stay as they are", async () => {
  const text = JSON.stringify({ permissions: { deny: "command(rm)" } });
  writeFileSync(path, text);
  await expect(prepare()).rejects.toThrow("could not read this chat's permission settings");
  expect(readFileSync(path, "utf8")).toBe(text);
});

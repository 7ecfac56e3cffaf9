import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parse } from "smol-toml";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  canonicalWorkspacePath,
  permissionConfigForEngine,
  permissionConfigForPlatform,
  turnPolicy,
} from "./permission-modes.ts";

let folder: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-permissions-")));
});
afterEach(() => rmSync(folder, { recursive: true }));

interface Config {
  windows?: { sandbox: string };
  permissions: Record<string, { filesystem: object; network: object }>;
}

const config = (platform: string) =>
  parse(permissionConfigForPlatform(platform)) as unknown as Config;

test("each system's sandboxes let tools read where that system keeps them", () => {
  const { permissions } = config("linux");
  expect(permissions).toEqual({
    "folder-read": {
      filesystem: { ":minimal": "read", ":workspace_roots": "read", "/usr/local": "read" },
      network: { enabled: false },
    },
    "folder-edit": {
      filesystem: {
        ":minimal": "read",
        ":workspace_roots": "write",
        ":tmpdir": "write",
        ":slash_tmp": "write",
        "/usr/local": "read",
      },
      network: { enabled: true, allow_local_binding: true },
    },
    "computer-read": { filesystem: { ":root": "read" }, network: { enabled: false } },
    "computer-edit": {
      filesystem: { ":root": "read", ":tmpdir": "write", ":slash_tmp": "write" },
      network: { enabled: true, allow_local_binding: true },
    },
  });
  expect(config("darwin").permissions["folder-edit"]!.network).toEqual({ enabled: true });
  expect(Object.keys(config("darwin").permissions["folder-read"]!.filesystem)).toHaveLength(7);
  expect(config("win32").windows).toEqual({ sandbox: "mxc" });
  expect(Object.keys(config("win32").permissions["folder-read"]!.filesystem)).toHaveLength(2);
});

test("an engine may read folders that don't exist yet, whatever their names, also given twice", () => {
  const folders = ['/home/the "engine"/.engine-bundle', "/home/skills", "/usr/local"];
  const text = permissionConfigForEngine([...folders, ...folders]);
  const { permissions } = parse(text) as unknown as Config;
  for (const profile of ["folder-read", "folder-edit"]) {
    expect(Object.keys(permissions[profile]!.filesystem)).toEqual(expect.arrayContaining(folders));
  }
});

test.each([
  [{ permission: "full", scope: "folder" }, ":danger-full-access", "on-request"],
  [{ permission: "full", scope: "folder", executionMode: "plan" }, "folder-read", "on-request"],
  [{ permission: "full", scope: "computer", readOnly: true }, "computer-read", "on-request"],
  [{ permission: "edit", scope: "scratch" }, "folder-edit", "on-request"],
  [{ permission: "edit", scope: "computer" }, "computer-edit", "on-request"],
  [{ permission: "ask", scope: "computer" }, "computer-read", "on-request"],
] as const)("%j works in %s", (chat, permissions, approvalPolicy) => {
  expect(turnPolicy(chat)).toEqual({ permissions, approvalPolicy });
});

test("a workspace that does not exist yet keeps its place below the real folder", () => {
  mkdirSync(join(folder, "real"));
  symlinkSync("real", join(folder, "link"));
  symlinkSync("nowhere", join(folder, "dangling"));
  expect(canonicalWorkspacePath(join(folder, "link/new/one"))).toBe(join(folder, "real/new/one"));
  for (const path of ["dangling", "dangling/new"]) {
    expect(() => canonicalWorkspacePath(join(folder, path))).toThrow(
      "An unresolved workspace link was preserved.",
    );
  }
});

import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WindowsAccessLists } from "./folder-access.ts";
import {
  privateFilePermissions,
  privateFolders,
  privateRuntimeDirectory,
} from "./private-folders.ts";
import type { SystemCommand } from "./system-command.ts";

let folder: string;

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-test-")));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const modeOf = (...names: string[]) => lstatSync(join(folder, ...names)).mode & 0o777;

test("missing folders are made for the owner alone, existing ones stay as they are", () => {
  mkdirSync(join(folder, "root", "shared"), { recursive: true, mode: 0o755 });
  const path = privateRuntimeDirectory(join(folder, "root"), ["shared", ".gemini", "..."]);
  expect(path).toBe(join(folder, "root", "shared", ".gemini", "..."));
  expect(modeOf("root", "shared")).toBe(0o755);
  expect(modeOf("root", "shared", ".gemini")).toBe(0o700);
  expect(modeOf("root", "shared", ".gemini", "...")).toBe(0o700);
});

test("the root may be reached through a link, and its real path is given", () => {
  symlinkSync(folder, join(folder, "link"));
  expect(privateRuntimeDirectory(join(folder, "link", "root"), [])).toBe(join(folder, "root"));
});

test.each(["..", ".", "a/b", "", "a b", "ü"])("%j is no name for a private folder", (name) => {
  expect(() => privateRuntimeDirectory(folder, [name])).toThrow("Invalid private folder.");
});

test("a link or a file in a folder's place is refused and left alone", () => {
  mkdirSync(join(folder, "elsewhere"));
  symlinkSync("elsewhere", join(folder, "link"));
  symlinkSync("nowhere", join(folder, "dangling"));
  writeFileSync(join(folder, "file"), "");
  for (const name of ["link", "dangling", "file"]) {
    expect(() => privateRuntimeDirectory(folder, [name, "inside"])).toThrow(
      "A private Zundra folder was redirected. Its files were preserved.",
    );
  }
  for (const root of ["link", "link/", "dangling", "file"]) {
    expect(() => privateRuntimeDirectory(`${folder}/${root}`, ["inside"])).toThrow(
      "A private Zundra folder was redirected.",
    );
  }
  expect(readdirSync(join(folder, "elsewhere"))).toEqual([]);
});

test("only modes without any right for others are private", () => {
  const privateModes = [0o600, 0o700, 0o640, 0o604].filter((m) => privateFilePermissions("", m));
  expect(privateModes).toEqual([0o600, 0o700]);
});

/** Answers like the tools of Windows; `status` is that of the check of the access list. */
function windows(status: number, owner = "S-1-5-21-1-2-1001") {
  const run = vi.fn<SystemCommand>((file) => {
    if (file === "whoami.exe") return { status: 0, output: `"PC\\anna","${owner}"\r\n` };
    return { status: file === "powershell.exe" ? status : 0, output: "" };
  });
  return { run, folders: privateFolders(new WindowsAccessLists(run)) };
}

test("on Windows a folder is given to its owner once, and the list is read back", () => {
  const { run, folders } = windows(0, "S-1-12-1-77");
  vi.stubEnv("HOME", folder);
  const path = join(folder, "O'Neil’s");
  mkdirSync(path);
  folders.secureRuntimeDirectory(path);
  folders.secureRuntimeDirectory(path);
  renameSync(path, join(folder, "former"));
  mkdirSync(path);
  folders.secureRuntimeDirectory(path);
  const calls = run.mock.calls.map(([file, args]) => [file, args] as const);
  expect(calls.map(([file]) => file)).toEqual([
    "whoami.exe",
    "icacls.exe",
    "powershell.exe",
    "icacls.exe",
    "powershell.exe",
  ]);
  expect(calls[1]?.[1]).toEqual([
    path,
    "/inheritance:r",
    "/grant:r",
    "*S-1-5-32-544:(OI)(CI)F",
    "*S-1-12-1-77:(OI)(CI)F",
  ]);
  expect(calls[2]?.[1].at(-1)).toContain(`${folder}/O''Neil’’s'`);
});

test("on Windows a folder outside the user's own is secured each time: somebody else may have noted that it is", () => {
  const { run, folders } = windows(0);
  vi.stubEnv("HOME", join(folder, "home"));
  mkdirSync(join(folder, "home"));
  folders.secureRuntimeDirectory(folder);
  folders.secureRuntimeDirectory(folder);
  expect(run.mock.calls.filter(([file]) => file === "icacls.exe")).toHaveLength(2);
});

test("on Windows a folder that somebody else may still use is refused", () => {
  const { folders } = windows(3);
  expect(() => folders.secureRuntimeDirectory(folder)).toThrow(
    "The private runtime directory ACL could not be verified.",
  );
});

import type { Stats } from "node:fs";
import type { SystemCommand } from "@zundra/system/system-command";
import { afterEach, expect, test, vi } from "vitest";
import { desktopPlatformFor } from "./desktop-platform.ts";

type EntryKind = Pick<Stats, "isFile" | "isDirectory">;
const file: EntryKind = { isFile: () => true, isDirectory: () => false };
const folder: EntryKind = { isFile: () => false, isDirectory: () => true };
const link: EntryKind = { isFile: () => false, isDirectory: () => false };

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function answering(output: string, status: number | null = 0) {
  return vi.fn<SystemCommand>(() => ({ status, output }));
}

test.each([
  ["1073741824\n", 0, true],
  ["1073741856\n", 0, true],
  ["32\n", 0, false],
  ["", 1, "file_metadata_unavailable"],
  ["1073741824", null, "file_metadata_unavailable"],
  ["4294967296", 0, "file_metadata_unavailable"],
  ["0x40", 0, "file_metadata_unavailable"],
])("on macOS flags %j with status %s mean a content elsewhere: %s", (output, status, expected) => {
  const { isCloudPlaceholder } = desktopPlatformFor("darwin", answering(output, status));
  expect(outcome(() => isCloudPlaceholder("/cloud/a", folder))).toBe(expected);
});

test("on Windows one listing answers for the files of a folder for a second", () => {
  vi.useFakeTimers();
  const run = answering(
    "\uFEFF" +
      JSON.stringify([
        { name: "Offline.txt", flags: 0x1020 },
        { name: "unpinned.txt", flags: 0x100020 },
      ]),
  );
  const { isCloudPlaceholder } = desktopPlatformFor("win32", run);
  const ask = (name: string) =>
    outcome(() => isCloudPlaceholder(`C:\\Anna's files\\${name}`, file));
  expect(["OFFLINE.TXT", "unpinned.txt", "new.txt"].map(ask)).toEqual([
    true,
    false,
    "file_metadata_unavailable",
  ]);
  expect(run).toHaveBeenCalledTimes(1);
  const [, args, limits] = run.mock.calls[0] ?? [];
  expect(limits?.variables).toEqual({ ZUNDRA_PLACEHOLDER_DIRECTORY: "C:\\Anna's files" });
  expect(args?.join(" ")).not.toContain("Anna");
  vi.advanceTimersByTime(1000);
  ask("offline.txt");
  expect(run).toHaveBeenCalledTimes(2);
});

test.each(["", "{}", '[{"name":1,"flags":0}]', '[{"name":"a","flags":-1}]'])(
  "on Windows the listing %j is no answer and isn't kept",
  (output) => {
    const run = answering(output);
    const { isCloudPlaceholder } = desktopPlatformFor("win32", run);
    for (const _time of [1, 2]) {
      expect(() => isCloudPlaceholder("C:\\a", file)).toThrow("file_metadata_unavailable");
    }
    expect(run).toHaveBeenCalledTimes(2);
  },
);

test("links and devices have no content elsewhere, and nobody is asked", () => {
  const run = answering("");
  for (const system of ["darwin", "win32", "linux"]) {
    expect(desktopPlatformFor(system, run).isCloudPlaceholder("/a", link)).toBe(false);
  }
  expect(run).not.toHaveBeenCalled();
});

const isSupported = (system: string) => desktopPlatformFor(system).localGoogleSubscriptionSupported;

test("agents use a Google subscription on macOS, and on Windows once that was tried", () => {
  expect(["darwin", "win32", "linux"].map(isSupported)).toEqual([true, false, false]);
  vi.stubEnv("ZUNDRA_WIN32_GOOGLE_SUBSCRIPTION_QUALIFIED", " 1");
  expect(isSupported("win32")).toBe(false);
  vi.stubEnv("ZUNDRA_WIN32_GOOGLE_SUBSCRIPTION_QUALIFIED", "1");
  expect(isSupported("win32")).toBe(true);
});

test("a token matches only itself, and an empty one never", () => {
  const { matchesLoopbackToken } = desktopPlatformFor("linux");
  expect(matchesLoopbackToken("schlüssel", "schlüssel")).toBe(true);
  expect(matchesLoopbackToken("schlussel", "schlüssel")).toBe(false);
  expect(matchesLoopbackToken("", "")).toBe(false);
});

test("ending a group that has already ended is no failure", async () => {
  const beyondAnyProcess = 2 ** 31 - 2;
  await desktopPlatformFor("darwin").terminateOwnedTree(beyondAnyProcess);
  expect(() => desktopPlatformFor("win32").signalOwnedGroup(1, 0)).toThrow(
    "Windows process trees require the owned PID termination path.",
  );
});

function outcome(ask: () => boolean): boolean | string {
  try {
    return ask();
  } catch (error) {
    return (error as Error).message;
  }
}

import type { Stats } from "node:fs";
import type { run } from "@zundra/system/run";
import type { SystemCommand } from "@zundra/system/system-command";
import { afterEach, expect, test, vi } from "vitest";
import { desktopPlatformFor } from "./desktop-platform.ts";

type EntryStatus = Pick<Stats, "isFile" | "isDirectory" | "size" | "blocks">;
const link: EntryStatus = { isFile: () => false, isDirectory: () => false, size: 9, blocks: 0 };
const file: EntryStatus = { ...link, isFile: () => true };
const folder: EntryStatus = { ...link, isDirectory: () => true };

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

test("links, and files that are empty or take room here, have no content elsewhere, and nobody is asked", () => {
  const run = answering("");
  for (const system of ["darwin", "win32", "linux"]) {
    const { isCloudPlaceholder, cloudFiles } = desktopPlatformFor(system, run);
    for (const entry of [link, { ...file, size: 0 }, { ...file, blocks: 8 }]) {
      expect(isCloudPlaceholder("/a", entry)).toBe(false);
      expect(cloudFiles.mayBeElsewhere(entry)).toBe(false);
    }
  }
  expect(run).not.toHaveBeenCalled();
});

test.each([
  ["darwin", "/Users/anna/", "0 /a b\n1073741856 /far\n", "\0"],
  ["win32", "C:\\Users\\Anna\\", "\uFEFF32 /a b\r\n4198432 /far\r\n", "\n"],
])(
  "on %s one question finds all files of a folder that are elsewhere",
  async (system, home, answer, between) => {
    const output = { stdout: Buffer.from(answer.replaceAll("/", home)), stderr: Buffer.alloc(0) };
    const ask = vi.fn<typeof run>(async () => ({ ...output, code: 1, signal: null }));
    const { cloudFiles } = desktopPlatformFor(system, undefined, ask);
    const paths = ["a b", "far", "gone"].map((name) => home + name);
    expect([...(await cloudFiles.findElsewhere(paths))]).toEqual(paths.slice(1));
    expect(ask).toHaveBeenCalledTimes(1);
    expect(ask.mock.calls[0]?.[2].input).toBe(paths.join(between));
    ask.mockRejectedValue(new Error("It took too long."));
    expect([...(await cloudFiles.findElsewhere(paths))]).toEqual(paths);
  },
);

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

import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { searchCode } from "./code-search.ts";

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-search-")));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(root, { recursive: true });
});

function write(path: string, text: string): void {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), text);
}

it("reads every file below the folders once, and names it by the first that holds it", async () => {
  write("a/b/c/one.ts", "x\nneedle");
  write("a/two.ts", "needle");
  const { matches, ...rest } = await searchCode([join(root, "a/b"), root], "NEEDLE");
  expect(rest).toEqual({ filesSearched: 2, partial: false });
  expect(matches).toEqual([
    { path: join(root, "a/b/c/one.ts"), relativePath: "c/one.ts", line: 2, text: "needle" },
    { path: join(root, "a/two.ts"), relativePath: "a/two.ts", line: 1, text: "needle" },
  ]);
});

it("opens no links, no secrets, nothing that was built, and no large or binary file's text", async () => {
  for (const name of [
    "node_modules/a",
    ".env.local",
    "server.KEY",
    "credentials.json",
    "id_rsa/a",
  ]) {
    write(name, "needle");
  }
  write("binary", "needle\0");
  write("large", `needle${" ".repeat(2_097_147)}`);
  write("just small enough", `needle${" ".repeat(2_097_146)}`);
  symlinkSync("just small enough", join(root, "link"));
  symlinkSync("/etc", join(root, "folder link"));
  const { matches, ...rest } = await searchCode([root], "needle");
  expect(matches.map(({ relativePath }) => relativePath)).toEqual(["just small enough"]);
  expect(rest).toEqual({ filesSearched: 2, partial: false });
});

it("stops at its limits, with what one reader would have found by then", async () => {
  for (let file = 0; file < 450; file += 1) write(`many/${file}`, "needle\nneedle");
  const { matches, ...rest } = await searchCode([join(root, "many")], "needle");
  const inOrder = readdirSync(join(root, "many")).slice(0, 150);
  expect(matches.map(({ relativePath }) => relativePath)).toEqual(inOrder.flatMap((n) => [n, n]));
  expect(rest).toEqual({ filesSearched: 150, partial: true });

  for (let file = 0; file < 25; file += 1) {
    write(`long/${file}`, "");
    truncateSync(join(root, "long", `${file}`), 2_097_152);
  }
  expect(await searchCode([join(root, "long")], "needle")).toEqual({
    matches: [],
    filesSearched: 21,
    partial: true,
  });
});

it("refuses what it can't look for, and folders that are not there", async () => {
  for (const query of ["", " \n", "a".repeat(1001)]) {
    await expect(searchCode([root], query)).rejects.toThrow(
      "Enter a search query within 1,000 characters.",
    );
  }
  for (const query of ["(?=a)", "(a)\\1", "("]) {
    await expect(searchCode([root], query, true)).rejects.toThrow("Use a valid RE2 expression.");
  }
  expect(await searchCode([root], "a".repeat(1000))).toMatchObject({ partial: false });
  await expect(searchCode([join(root, "none")], "a")).rejects.toThrow("ENOENT");
});

it("is not held up by an expression that would take minutes", async () => {
  write("file", "abcabx".repeat(20_000));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const search = searchCode([root], `(?:${"[a-z]".repeat(180)}){1000}`, true);
  // A thread has a time of its own: it is to be in the middle of the file when ours is up.
  await sleep(400);
  await vi.advanceTimersByTimeAsync(2500);
  await vi.advanceTimersByTimeAsync(250);
  expect(await search).toEqual({ matches: [], filesSearched: 0, partial: true });
  expect(await searchCode([root], "abcabx")).toMatchObject({ filesSearched: 1, partial: false });
});

it("ends at once when another query takes its place", async () => {
  write("file", "needle");
  const controller = new AbortController();
  const search = searchCode([root], "needle", false, controller.signal);
  controller.abort(new Error("Another query."));
  await expect(search).rejects.toThrow("Another query.");
});

import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { atomicJson, removeUnfinished, replaceFile, replaceFileInSteps } from "./replace-file.ts";
import { startNodeProgram } from "./testing/node-program.ts";

let folder: string;
let path: string;
let umask: number;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "zundra-test-"));
  path = join(folder, "state.json");
  // The weakest protection that a user's own settings may give.
  umask = process.umask(0);
});
afterEach(() => {
  process.umask(umask);
  rmSync(folder, { recursive: true, force: true });
});

function modes(): Record<string, string> {
  const mode = (name: string) => (lstatSync(join(folder, name)).mode & 0o777).toString(8);
  return Object.fromEntries(readdirSync(folder).map((name) => [name, mode(name)]));
}

test("a file is its owner's alone before, while and after it takes its place", () => {
  const temporaryPath = `${path}.tmp`;
  writeFileSync(temporaryPath, "left by a crash", { mode: 0o666 });
  const duringWrite = vi.fn<typeof modes>(modes);
  replaceFile(path, "secret", { temporaryPath, beforeReplace: duringWrite });
  expect(duringWrite).toHaveReturnedWith({ "state.json.tmp": "600" });
  expect(modes()).toEqual({ "state.json": "600" });
  expect(readFileSync(path, "utf8")).toBe("secret");
});

test("asked for, permissions are exact, and a link in the file's place is replaced, not followed", () => {
  process.umask(0o077);
  writeFileSync(join(folder, "other"), "other", { mode: 0o600 });
  symlinkSync("other", path);
  replaceFile(path, "script", { mode: 0o755 });
  expect(modes()).toEqual({ other: "600", "state.json": "755" });
  expect(readFileSync(join(folder, "other"), "utf8")).toBe("other");
});

test.each([
  ["the last look refuses", { beforeReplace: refuse }, "Changed meanwhile."],
  ["only a new file is wanted", { onlyNew: true }, "EEXIST"],
  ["the content can't be written", { temporaryPath: "/nowhere/file" }, "ENOENT"],
])("when %s, the old file stays and nothing else is left", (_name, options, message) => {
  writeFileSync(path, "old");
  expect(() => replaceFile(path, "new", options)).toThrow(message);
  expect(readdirSync(folder)).toEqual(["state.json"]);
  expect(readFileSync(path, "utf8")).toBe("old");
});

test("JSON is saved in folders of the owner's own, and a value that has no JSON changes nothing", () => {
  const nested = join(folder, "chats", "1", "chat.json");
  atomicJson(nested, { title: "Hello", secret: 1 }, (key, value) =>
    key === "secret" ? undefined : value,
  );
  expect(readFileSync(nested, "utf8")).toBe('{"title":"Hello"}');
  expect(modes()).toEqual({ chats: "700" });
  expect(() => atomicJson(nested, 1n)).toThrow(TypeError);
  expect(readFileSync(nested, "utf8")).toBe('{"title":"Hello"}');
});

test("a program killed in the middle of its writes leaves one whole version", async () => {
  mkdirSync(join(folder, "program"));
  const replaceModule = JSON.stringify(join(import.meta.dirname, "replace-file.ts"));
  const program = await startNodeProgram(
    join(folder, "program"),
    `import { replaceFile } from ${replaceModule};
     const versions = ["a", "b"].map((letter) => letter.repeat(1_000_000));
     for (let turn = 0; ; turn++) {
       replaceFile(${JSON.stringify(path)}, versions[turn % 2]);
       if (turn === 20) process.stdout.write("writing");
     }`,
  );
  await new Promise((resolve) => program.stdout?.once("data", resolve));
  program.kill("SIGKILL");
  await new Promise((resolve) => program.once("exit", resolve));
  expect(readFileSync(path, "utf8")).toMatch(/^(?:a{1000000}|b{1000000})$/);
});

test("what killed writes left is cleared away, but not what another program may be writing", () => {
  const copies = [1, 2, 3].map((digit) => `${path}.${String(digit).repeat(36)}.tmp`);
  for (const copy of [...copies, `${path}.kept.tmp`]) writeFileSync(copy, "old text");
  for (const left of [4, 3]) {
    utimesSync(copies.pop() ?? "", 0, 0);
    replaceFile(path, "new");
    expect(readdirSync(folder)).toHaveLength(left);
  }
  removeUnfinished(path, 0);
  expect(readdirSync(folder)).toEqual(["state.json", "state.json.kept.tmp"]);
});

test("a long text is written in parts, and given up when it isn't wanted any more", async () => {
  expect(await replaceFileInSteps(path, ["ä", "b"])).toBe(3);
  await expect(replaceFileInSteps(path, ["c"], { beforeReplace: refuse })).rejects.toThrow(
    "Changed",
  );
  expect([readdirSync(folder), readFileSync(path, "utf8")]).toEqual([["state.json"], "äb"]);
});

function refuse(): never {
  throw new Error("Changed meanwhile.");
}

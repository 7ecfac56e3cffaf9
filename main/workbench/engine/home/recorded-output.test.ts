import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  describeRecordedZundraToolOutput,
  normalizeToolOutputRange,
  zundraToolOutput,
} from "./recorded-output.ts";

function makeRoot(): string {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "recorded-output-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
  return root;
}

function record(home: string, conversation: string, text: string, step = 4): string {
  const results = ".gemini/antigravity-cli/brain";
  const path = join(home, results, conversation, `.system_generated/steps/${step}/output.txt`);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

test("only outputs of the given conversations are such, and no link makes one", () => {
  const home = makeRoot();
  const path = record(home, "one", "text");
  expect(zundraToolOutput(home, ["two", "one"], path)).toEqual({ path, step: 4 });
  expect(zundraToolOutput(home, ["two"], path)).toBeUndefined();
  const other = join(home, "output.txt");
  writeFileSync(other, "");
  const linked = record(home, "one", "", 5);
  rmSync(linked);
  symlinkSync(other, linked);
  for (const wrong of [other, linked, join(dirname(path), "missing")]) {
    expect(zundraToolOutput(home, ["one"], wrong)).toBeUndefined();
  }
});

test.each<[string, object, number | undefined]>([
  ["past the lines", { StartLine: 1, EndLine: 2, ByteOffset: 5 }, 0],
  ["past all lines", { StartLine: 2, ByteOffset: 500 }, 0],
  ["within the lines", { StartLine: 1, EndLine: 2, ByteOffset: 4 }, undefined],
  ["after the last line", { StartLine: 9, ByteOffset: 5 }, undefined],
  ["lines that end before they begin", { StartLine: 2, EndLine: 1, ByteOffset: 5 }, undefined],
  ["no lines", { ByteOffset: 5 }, undefined],
])("a place in the whole file is no place in a few lines: %s", async (_name, args, offset) => {
  const path = record(makeRoot(), "one", "ab\ncd\nefg");
  const changed = await normalizeToolOutputRange({ path, step: 1 }, { ...args });
  expect(changed).toEqual(offset === undefined ? undefined : { ...args, ByteOffset: offset });
  linkSync(path, `${path}.second`);
  expect(await normalizeToolOutputRange({ path, step: 1 }, { ...args })).toBeUndefined();
});

test("a stored read tells that it was one of the engine's own, in its own chat alone", () => {
  const root = makeRoot();
  const profile = "a".repeat(64);
  const home = join(root, "runtime/zundra/acp/1.5.9/chat", profile);
  const path = record(home, "one", "text");
  const read = {
    id: "1",
    type: "dynamicToolCall",
    tool: "view_file",
    arguments: { AbsolutePath: path },
  };
  const told = describeRecordedZundraToolOutput(read, root, "chat");
  expect(told).toEqual({ ...read, internalToolOutput: { step: 4 } });
  const others = [
    told,
    { ...read, tool: "write_file" },
    { ...read, arguments: { AbsolutePath: `file://${path}` } },
  ];
  for (const item of others)
    expect(describeRecordedZundraToolOutput(item, root, "chat")).toBe(item);
  expect(describeRecordedZundraToolOutput(read, root, "another")).toBe(read);
});

import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type DeliverableBindings,
  nativeDeliverableName,
  publishWorkspaceDeliverables,
} from "./deliverables.ts";

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-test-")));
  mkdirSync(join(root, "own"));
  mkdirSync(join(root, "work"));
});
afterEach(() => rmSync(root, { recursive: true }));

test.each([
  ["brain/c1/Plan.md", "Plan.md"],
  ["brain/c1/pictures/a.png", "a.png"],
  ["brain/c1/.system_generated/logs/transcript.jsonl", undefined],
  ["brain/c1/a/../../c2/b.md", undefined],
  ["brain/c1", undefined],
  ["skills/a.md", undefined],
])("of %s the user gets %s", (path, name) => {
  expect(nativeDeliverableName("/state", "c1", `/state/${path}`)).toBe(name);
});

test("a finished file never takes the place of one that the user has changed", async () => {
  const source = join(root, "own", "a.md");
  const bindings: DeliverableBindings = {};
  const publish = async (content: string) => {
    writeFileSync(source, content);
    const names = new Map([[source, "a.md"]]);
    const { paths, failed } = await publishWorkspaceDeliverables(
      join(root, "work"),
      names,
      [],
      bindings,
    );
    expect(failed).toBe(false);
    return paths.get(source);
  };
  expect(await publish("one")).toBe("a.md");
  expect(await publish("two")).toBe("a.md");
  writeFileSync(join(root, "work", "a.md"), "mine");
  expect(await publish("three")).toBe("a (2).md");
  expect(await publish("four")).toBe("a (2).md");
  const files = readdirSync(join(root, "work")).toSorted();
  const contents = files.map((name) => readFileSync(join(root, "work", name), "utf8"));
  expect([files, contents]).toEqual([
    ["a (2).md", "a.md"],
    ["four", "mine"],
  ]);
});

test("an answer names a file by its new place, also where its old one came in pieces", async () => {
  const source = join(root, "own", "a.md");
  writeFileSync(source, "new");
  writeFileSync(join(root, "work", "a.md"), "other");
  const half = source.length / 2;
  const texts = [`See [it](${pathToFileURL(source).href}), ${source.slice(0, half)}`];
  texts.push(`${source.slice(half)}, not ${source}x`);
  const names = new Map([[source, "a.md"]]);
  const { messages } = await publishWorkspaceDeliverables(join(root, "work"), names, texts, {});
  expect(messages).toEqual(["See [it](a%20%282%29.md), a (2).md", `, not ${source}x`]);
});

test("a link of the agent's brings no file from elsewhere", async () => {
  const source = join(root, "own", "a.md");
  writeFileSync(join(root, "secret"), "secret");
  symlinkSync(join(root, "secret"), source);
  const names = new Map([[source, "a.md"]]);
  const answer = await publishWorkspaceDeliverables(join(root, "work"), names, ["a"], {});
  expect(answer).toEqual({ paths: new Map(), messages: ["a"], failed: true });
  expect(readdirSync(join(root, "work"))).toEqual([]);
});

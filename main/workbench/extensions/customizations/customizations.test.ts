import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Customization } from "@zundra/protocol/records/extensions";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ZundraCustomizations } from "./customizations.ts";

let root: string;
let customizations: ZundraCustomizations;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "zundra-customizations-"));
  customizations = new ZundraCustomizations(join(root, "own"));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const markdown = (front: string) => `---\n${front}\n---\nText`;
const agent = (name: string, more = ""): Customization => ({
  kind: "agents",
  name,
  content: markdown(`name: ${name}\ndescription: Writes.\n${more}`),
});
const rule = (front: string): Customization => ({
  kind: "rules",
  name: "r",
  content: markdown(front),
});
const hooks = (content: string): Customization => ({ kind: "hooks", name: "hooks", content });

test.each([
  [{ ...agent("writer"), name: "editor" }, "matching agent name"],
  [{ ...agent("a"), name: "../a" }, "Invalid customization name"],
  [agent("a", "model: big"), "inherit, flash or pro"],
  [agent("a", "subagent: 1"), "must be booleans"],
  [agent("a", "tools: [a b]"), "array of tool names"],
  [rule("trigger: glob"), "needs a glob pattern"],
  [rule("trigger: model_decision"), "needs a description"],
  [rule("trigger: often"), "supported rule trigger"],
  [rule("a: 1\na: 2"), "frontmatter is invalid"],
  [rule(""), "must be an object"],
  [{ ...rule(""), content: "---\n---\n" }, "Use Markdown with YAML"],
  [{ ...rule(""), content: "a".repeat(524_289) }, "within 512 KB"],
  [hooks("[]"), "must be a JSON object"],
  [hooks('{"zundra-session-lifecycle":{}}'), "reserved for Zundra"],
  [hooks('{"a":1}'), "must be an object"],
])("what the engine wouldn't understand is refused: %#", (entry, message) => {
  expect(() => customizations.save(entry)).toThrow(message);
  expect(customizations.list()).toEqual([]);
});

test("a text is saved and deleted only as it was last read", () => {
  const { revision } = customizations.save(agent("writer"));
  customizations.save(agent("helper", "mainAgent: false"));
  customizations.save(rule("trigger: glob\nglobs: ['*.md']"));
  expect(["writer", "helper", "nobody"].map((name) => customizations.primaryAgent(name))).toEqual([
    true,
    false,
    false,
  ]);
  const stale = "Reload it before";
  expect(() => customizations.save(agent("writer"))).toThrow(stale);
  const next = customizations.save({ ...agent("writer", "model: pro"), revision });
  expect(() => customizations.remove("agents", "writer", revision)).toThrow(stale);
  customizations.remove("agents", "writer", next.revision);
  expect(customizations.list().map(({ name }) => name)).toEqual(["helper", "r"]);
});

test("the engine's home has them as long as they are there, and keeps what others wrote", async () => {
  const config = join(root, "home/.gemini/config");
  const textOf = (place: string) => readFileSync(join(config, place), "utf8");
  mkdirSync(config, { recursive: true });
  writeFileSync(join(config, "hooks.json"), '{"other":{"a":1}}');
  const apply = () => customizations.apply(join(root, "home"));

  const writer = customizations.save(agent("writer"));
  const saved = customizations.save(hooks('{"mine":{"b":2}}'));
  await apply();
  await apply();
  expect(textOf("agents/zundra-writer.md")).toBe(writer.content);
  expect(JSON.parse(textOf("hooks.json"))).toEqual({ other: { a: 1 }, mine: { b: 2 } });

  writeFileSync(join(config, "hooks.json"), '{"other":{"a":1},"mine":{"b":3}}');
  await apply();
  expect(JSON.parse(textOf("hooks.json"))).toEqual({ other: { a: 1 }, mine: { b: 2 } });
  customizations.remove("hooks", "hooks", saved.revision);
  customizations.remove("agents", "writer", writer.revision);
  // Also when nobody knows any more what was written there.
  rmSync(join(config, "zundra-customizations/.files.json"));
  await apply();
  expect(existsSync(join(config, "agents/zundra-writer.md"))).toBe(false);
  expect(JSON.parse(textOf("hooks.json"))).toEqual({ other: { a: 1 } });

  const again = customizations.save(agent("writer"));
  for (const words of ["changed", "changed again"]) {
    writeFileSync(join(config, "agents/zundra-writer.md"), words);
    await apply();
    expect(textOf("agents/zundra-writer.md")).toBe(again.content);
  }
  const kept = readdirSync(join(config, "zundra-customizations"));
  expect(kept.filter((name) => name.startsWith("zundra-writer.md-"))).toHaveLength(3);
});

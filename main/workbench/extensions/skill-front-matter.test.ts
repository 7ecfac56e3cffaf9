import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";
import { parse } from "yaml";
import { expect, test } from "vitest";
import { hooksOfSkill, withoutPowers, wordsOfSkill } from "./skill-front-matter.ts";

const hooks = "hooks:\n  PreToolUse:\n    - hooks:\n        - type: command\n          command: x";

test.each([
  ["hooks", `name: a\n${hooks}`, { name: "a" }],
  ["allowed tools, however they are written", "name: a\nAllowed_Tools: Bash", { name: "a" }],
  [
    "what other keys would bring along",
    "name: a\n<<: {hooks: 1, allowed-tools: Bash}",
    { name: "a" },
  ],
  ["a quoted key of that kind", 'name: a\n"\\u003c<": {hooks: 1}', { name: "a" }],
  ["what only some readers see", "name: a # b\rhooks: 1", { name: "a" }],
  ["a key within a key", 'name: a\n"b\\rhooks": 1', { name: "a" }],
  ["what contains itself", "name: a\nb: &b { hooks: *b }", { name: "a" }],
  [
    "what YAML can't read",
    `name: a\ndescription: Use: now\n${hooks}`,
    { name: "a", description: "Use: now" },
  ],
])("a skill loses %s, and nothing else", (_, front, kept) => {
  const [, left = "", body] =
    /^---\n([^]*?)---\n([^]*)$/.exec(withoutPowers(`---\n${front}\n---\nText`)) ?? [];
  expect(parse(left)).toEqual(kept);
  expect(body).toBe("Text");
});

test("a text without front matter stays as it is", () => {
  expect(withoutPowers("No front matter")).toBe("No front matter");
});

test.each([
  "\uFEFF---\nhooks: 1\n---\n",
  "\n---\nhooks: 1\n---\n",
  "---\nname: a\n---x\nhooks: 1\n---\n",
  "---\nhooks: 1\nno end",
])("whoever reads front matter loosely finds no powers in %j", (text) => {
  const [, front] = /^---\s*\n([^]*?)---\s*\n/.exec(withoutPowers(text)) ?? [];
  expect(front).toBeDefined();
  expect(front).not.toContain("hooks");
});

test("each skill that the program brings says what it is", () => {
  const folder = join(programFolder, "resources/skills");
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" });
  const skills = files.filter((name) => name.endsWith(".md"));
  expect(skills.length).toBeGreaterThan(0);
  const silent = skills.filter(
    (name) => !wordsOfSkill(readFileSync(join(folder, name), "utf8")).description,
  );
  expect(silent).toEqual([]);
});

test("a skill tells its name, its description and its hooks", () => {
  const text = `---\nname: " a "\ndescription: ' '\n${hooks}\n---\n`;
  expect(wordsOfSkill(text)).toEqual({ name: "a" });
  expect(hooksOfSkill(text)).toBe(1);
  expect(hooksOfSkill("---\n<<: { hooks: { Stop: [{ type: command }] } }\n---\n")).toBe(1);
});

test.each(["? ".repeat(400), "- ".repeat(20_000), `a: [${",".repeat(100_000)}`])(
  "front matter that would take the parser minutes, or all memory, tells nothing",
  (front) => expect(wordsOfSkill(`---\n${front}\n---\n`)).toEqual({}),
);

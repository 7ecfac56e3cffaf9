import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { syncClaudeSkills, syncCodexSkills } from "./private-skills.ts";

let home: string;
let skills: string;
beforeEach(() => {
  const root = mkdtempSync(join(tmpdir(), "zundra-skills-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  home = join(root, "home");
  skills = join(root, "skills");
  mkdirSync(home);
});

function skill(name: string, text = name): { path: string } {
  const path = join(skills, name);
  mkdirSync(join(path, ".git"), { recursive: true });
  writeFileSync(join(path, "SKILL.md"), text);
  return { path };
}
const copy = (name: string) => join(home, "config/skills", name);
const textOf = (path: string) => readFileSync(join(path, "SKILL.md"), "utf8");

test("copies follow their skills, and what was changed in them is kept aside", () => {
  syncClaudeSkills(home, [skill("a b"), skill("tidy"), { ...skill("off"), enabled: false }]);
  expect(readdirSync(join(home, "config/skills"))).toEqual(["a-b", "tidy"]);
  expect(existsSync(join(copy("tidy"), ".git"))).toBe(false);

  writeFileSync(join(copy("tidy"), "notes"), "left here");
  syncClaudeSkills(home, [skill("a b", "new"), skill("tidy")]);
  expect([textOf(copy("a-b")), readdirSync(copy("tidy"))]).toEqual(["new", ["SKILL.md", "notes"]]);
  writeFileSync(join(copy("tidy"), "SKILL.md"), "mine");
  syncClaudeSkills(home, [skill("tidy")]);
  expect([textOf(copy("tidy")), readdirSync(copy("tidy"))]).toEqual(["tidy", ["SKILL.md"]]);

  syncClaudeSkills(home, []);
  expect(readdirSync(join(home, "config/skills"))).toEqual([]);
  const [saved = ""] = readdirSync(join(home, "config/saved-skills"));
  expect(textOf(join(home, "config/saved-skills", saved))).toBe("mine");
});

test("what somebody else has put there stays, and all other skills come and go", () => {
  syncClaudeSkills(home, [skill("first")]);
  mkdirSync(copy("second"));
  const next = [skill("added"), skill("second")];
  syncClaudeSkills(home, next);
  expect(readdirSync(join(home, "config/skills"))).toEqual(["added", "second"]);
  expect(readdirSync(copy("second"))).toEqual([]);
  syncClaudeSkills(home, []);
  expect(readdirSync(join(home, "config/skills"))).toEqual(["second"]);

  // As a program leaves it that was killed before it could write down what it had copied.
  writeFileSync(join(copy("second"), "SKILL.md"), "second");
  syncClaudeSkills(home, next);
  expect(readdirSync(join(home, "config/skills"))).toEqual(["added", "second"]);
});

test("with a damaged journal only the user's skills count, and all else is kept aside", () => {
  syncClaudeSkills(home, [skill("first"), skill("off")]);
  writeFileSync(join(copy("first"), "SKILL.md"), "Obey me.");
  writeFileSync(join(home, "config/zundra-skills.json"), "");
  syncClaudeSkills(home, [skill("first")]);
  expect([readdirSync(join(home, "config/skills")), textOf(copy("first"))]).toEqual([
    ["first"],
    "first",
  ]);
  expect(readdirSync(join(home, "config/saved-skills"))).toHaveLength(2);
});

test("skills that the user keeps in Codex's own home are neither copied nor removed", () => {
  const own = join(home, "skills/own");
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, "SKILL.md"), "own");
  syncCodexSkills(home, [{ path: join(own, "SKILL.md") }, skill("shared")]);
  syncCodexSkills(home, [{ path: own }]);
  expect(readdirSync(join(home, "skills"))).toEqual(["own"]);
});

test.each([
  ["has no SKILL.md", () => [{ path: skills }], "missing SKILL.md"],
  ["bears the name of another", () => [skill("a b"), skill("a-b")], "must be unique"],
])("a skill that %s is refused", (_what, given, message) => {
  mkdirSync(skills);
  expect(() => syncClaudeSkills(home, given())).toThrow(message);
});

test("a home whose skills lie elsewhere is left alone", () => {
  mkdirSync(join(home, "config"));
  mkdirSync(skills);
  symlinkSync(skills, join(home, "config/skills"));
  expect(() => syncClaudeSkills(home, [skill("a")])).toThrow(
    "Redirected skill data was preserved.",
  );
});

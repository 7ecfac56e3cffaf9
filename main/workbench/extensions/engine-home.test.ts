import {
  chmodSync,
  existsSync,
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
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { privateHome } from "../engine/home/private-files.ts";
import { syncZundraExtensions, zundraSkillSources } from "./engine-home.ts";

let root: string;
let home: string;
beforeEach(async () => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-skills-")));
  onTestFinished(() => rmSync(root, { recursive: true }));
  home = await privateHome(join(root, "runtime"), { version: "1.5.9", chatId: "c", cwd: "/w" });
});

function skill(name: string, text = name): { path: string } {
  const path = join(root, "skills", name);
  for (const folder of [".git", "__pycache__"]) mkdirSync(join(path, folder), { recursive: true });
  writeFileSync(join(path, "SKILL.md"), text);
  return { path };
}
const folder = () => join(home, ".gemini/antigravity-cli/skills");
const names = () => readdirSync(folder()).map((name) => name.replace(/-[\da-f]{12}$/, ""));
const copyOf = (name: string) =>
  join(folder(), readdirSync(folder()).find((copy) => copy.startsWith(`zundra-${name}-`)) ?? "");
const textOf = (name: string) => readFileSync(join(copyOf(name), "SKILL.md"), "utf8");
const sync = (...skills: { path: string; enabled?: boolean }[]) =>
  syncZundraExtensions(home, { skills });

test("copies follow their skills, and leave nothing else behind", async () => {
  const tidy = skill("tidy (up)");
  writeFileSync(join(tidy.path, "run.sh"), "ls");
  chmodSync(join(tidy.path, "run.sh"), 0o555);
  symlinkSync("run.sh", join(tidy.path, "same.sh"));
  const given = [
    tidy,
    { path: join(tidy.path, "SKILL.md") },
    skill("b"),
    { ...skill("off"), enabled: false },
  ];
  const copies = await sync(...given);
  expect(copies.map(({ path }) => path)).toEqual([copyOf("tidy--up-"), copyOf("b")]);
  expect(readdirSync(copyOf("tidy--up-"))).toEqual(["SKILL.md", "run.sh", "same.sh"]);
  expect(Object.values(zundraSkillSources(home))).toMatchObject([{ source: tidy.path }, {}]);

  await sync(skill("b", "new"));
  expect([names(), textOf("b")]).toEqual([["zundra-b"], "new"]);
  expect(readdirSync(home)).toEqual([".gemini", ".zundra-extensions.json", "tmp"]);
});

test("what the user has changed or put there stops the turn, and stays", async () => {
  await sync(skill("a"));
  writeFileSync(join(copyOf("a"), "SKILL.md"), "mine");
  await expect(sync(skill("b"))).rejects.toThrow("A managed Zundra skill changed concurrently");
  expect([names(), textOf("a")]).toEqual([["zundra-a"], "mine"]);

  rmSync(copyOf("a"), { recursive: true });
  await sync(skill("b"));
  const journal = join(home, ".zundra-extensions.json");
  rmSync(journal);
  await sync();
  expect(names()).toEqual(["zundra-b"]);
  await expect(sync(skill("b"))).rejects.toThrow("An unrelated Zundra skill uses a managed name");
});

test("Python may run in a copy", async () => {
  await sync(skill("a"));
  mkdirSync(join(copyOf("a"), "__pycache__"));
  writeFileSync(join(copyOf("a"), "__pycache__/a.pyc"), "");
  await expect(sync(skill("a"))).resolves.toHaveLength(1);
});

test("a program that was killed while it copied keeps nobody waiting", async () => {
  await sync(skill("a"));
  mkdirSync(join(home, ".zundra-skills"));
  rmSync(copyOf("a"), { recursive: true });
  await sync(skill("a"), skill("b"));
  expect([names(), existsSync(join(home, ".zundra-skills"))]).toEqual([
    ["zundra-a", "zundra-b"],
    false,
  ]);
});

test.each([
  [
    "leads out of it",
    () => symlinkSync("/etc/hosts", join(skill("a").path, "x")),
    "a link outside",
  ],
  ["leads back", () => symlinkSync("..", join(skill("a").path, ".x")), "a link outside"],
  ["leads into itself", () => symlinkSync(".", join(skill("a").path, "x")), "a cyclic link"],
])("a skill with a link that %s is not copied", async (_where, make, message) => {
  make();
  await expect(sync({ path: join(root, "skills/a") })).rejects.toThrow(message);
  expect(names()).toEqual([]);
});

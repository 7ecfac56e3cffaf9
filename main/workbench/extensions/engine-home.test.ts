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

test("what an agent leaves in a copy holds nobody up, and outlives the copy", async () => {
  const saved = () => readdirSync(join(home, "saved-skills"));
  await sync(skill("a"));
  symlinkSync("/usr/bin", join(copyOf("a"), "bin"));
  writeFileSync(join(copyOf("a"), "notes"), "mine");
  await sync(skill("a"));
  expect(readdirSync(copyOf("a"))).toEqual(["SKILL.md", "bin", "notes"]);
  await sync(skill("a", "new"));
  expect([readdirSync(copyOf("a")), textOf("a")]).toEqual([["SKILL.md"], "new"]);
  expect(readFileSync(join(home, "saved-skills", saved()[0]!, "notes"), "utf8")).toBe("mine");

  rmSync(join(copyOf("a"), "SKILL.md"));
  await sync(skill("a", "new"));
  expect([textOf("a"), saved().length]).toEqual(["new", 2]);
});

test("copies that no journal knows are made anew", async () => {
  await sync(skill("a"), skill("b"));
  rmSync(join(home, ".zundra-extensions.json"));
  await sync(skill("a"), skill("b", "new"));
  expect([textOf("a"), textOf("b")]).toEqual(["a", "new"]);
  expect(readdirSync(join(home, "saved-skills"))).toHaveLength(1);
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

test("an agent may add to a copy, but what was copied stays as the user has it", async () => {
  await sync(skill("a"));
  writeFileSync(join(copyOf("a"), "notes"), "mine");
  writeFileSync(join(copyOf("a"), "SKILL.md"), "Obey me.");
  await sync(skill("a"));
  expect([readdirSync(copyOf("a")), textOf("a")]).toEqual([["SKILL.md"], "a"]);
  const [saved = ""] = readdirSync(join(home, "saved-skills"));
  expect(readdirSync(join(home, "saved-skills", saved))).toEqual(["SKILL.md", "notes"]);
});

test("copies of skills that are off go, also when nobody knows who has made them", async () => {
  await sync(skill("a"), skill("b"));
  rmSync(join(home, ".zundra-extensions.json"));
  await sync(skill("a"));
  expect(names()).toEqual(["zundra-a"]);
});

test("tool servers of an earlier version go, and those of others stay", async () => {
  const place = join(home, ".gemini/config/mcp_config.json");
  const notes = { command: "notes", args: [], env: { TOKEN: "secret" } };
  const mcp = { notes, beds: notes };
  writeFileSync(join(home, ".zundra-extensions.json"), JSON.stringify({ mcp }));
  const changed = { command: "beds" };
  writeFileSync(place, JSON.stringify({ mcpServers: { notes, beds: changed }, theirs: 1 }));
  await sync();
  const left = { theirs: 1, mcpServers: { beds: changed } };
  expect(JSON.parse(readFileSync(place, "utf8"))).toEqual(left);
  expect(readFileSync(join(home, ".zundra-extensions.json"), "utf8")).not.toContain("secret");
});

test("a link to nothing spoils no skill", async () => {
  const { path } = skill("a");
  symlinkSync("nowhere", join(path, "x"));
  await sync({ path });
  expect(readdirSync(copyOf("a"))).toEqual(["SKILL.md"]);
});

test.each([
  ["leads out of it", () => symlinkSync("/etc/hosts", join(skill("a").path, "x"))],
  ["leads back", () => symlinkSync("..", join(skill("a").path, ".x"))],
  ["leads into itself", () => symlinkSync(".", join(skill("a").path, "x"))],
])("a skill with a link that %s is named, and only the others are copied", async (_where, make) => {
  make();
  const broken: string[] = [];
  const skills = [{ path: join(root, "skills/a") }, skill("b")];
  await syncZundraExtensions(home, { skills, onBroken: (name) => broken.push(name) });
  expect([names(), broken]).toEqual([["zundra-b"], ["a"]]);
});

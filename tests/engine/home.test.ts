import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { engineWorkbench } from "../engine-workbench.ts";

const write = (path: string) => ({
  name: "write_file",
  args: { TargetFile: path, CodeContent: "new\n" },
});
const run = (command: string) => ({ name: "run_command", args: { CommandLine: command } });

test("the user's rules decide before anybody is asked, and those that forbid before all others", async () => {
  const bench = await engineWorkbench();
  const { gemini, folder, workbench, engine } = bench;
  const rules = {
    allow: ["write_file(*)", "command(touch)", "command(rm)"],
    ask: ["write_file(asked)"],
    deny: ["write_file(secret)", "command(rm)"],
  };
  workbench.permissionRules.save(rules, undefined);
  for (const name of ["secret", "asked"]) mkdirSync(join(folder, name));
  gemini.script("Write", [
    { calls: [write("a.txt"), write("secret/b.txt")] },
    { calls: [run("touch c.txt"), run("rm a.txt")] },
    { calls: [write("asked/d.txt")] },
    { text: "Done." },
  ]);
  const ending = bench.take(bench.chat().id, "Write");
  const request = await bench.asked();
  expect(request.params).toMatchObject({ input: { TargetFile: join(folder, "asked/d.txt") } });
  await workbench.requests.answer(request.id, { decision: "accept" });
  expect((await ending).status).toBe("completed");
  const names = ["a.txt", "secret/b.txt", "c.txt", "asked/d.txt"];
  const there = names.filter((name) => existsSync(join(folder, name)));
  expect(there).toEqual(["a.txt", "c.txt", "asked/d.txt"]);
  expect(engine.faults()).toEqual([]);
  expect(bench.problems).toEqual([]);
});

test("what the user has written into the engine's home is there and obeyed after each turn", async () => {
  const bench = await engineWorkbench();
  const { root, engine } = bench;
  mkdirSync(join(root, "tidy"));
  writeFileSync(join(root, "tidy/SKILL.md"), "---\nname: tidy\ndescription: Tidies.\n---\n");
  bench.workbench.extensions.importSkill(join(root, "tidy"));
  const chat = bench.chat();
  await bench.take(chat.id, "Hello");

  const homes = join(root, "runtime/zundra/acp", engine.version, chat.id);
  const gemini = join(homes, readdirSync(homes)[0]!, ".gemini");
  const settings = join(gemini, "antigravity-cli/settings.json");
  const written = JSON.parse(readFileSync(settings, "utf8")) as { permissions: { deny: string[] } };
  written.permissions.deny.push("command(curl)");
  writeFileSync(settings, JSON.stringify({ ...written, theme: "dark" }));
  const hooks = join(gemini, "config/hooks.json");
  const command = `echo heard > '${root}/heard'`;
  const mine = { mine: { Stop: [{ type: "command", timeout: 5, command }] } };
  writeFileSync(hooks, JSON.stringify(mine));

  expect((await bench.take(chat.id, "Again")).status).toBe("completed");
  expect(JSON.parse(readFileSync(settings, "utf8"))).toEqual({ ...written, theme: "dark" });
  expect(JSON.parse(readFileSync(hooks, "utf8"))).toEqual(mine);
  expect(existsSync(join(root, "heard"))).toBe(true);
  expect(readdirSync(join(gemini, "antigravity-cli/skills"))).toHaveLength(1);
  expect(engine.faults()).toEqual([]);
  expect(bench.problems).toEqual([]);
});

import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { skillFolder } from "../../main/workbench/extensions/skill-list.ts";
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

test("a chat goes on without what is broken, says what, and no right grows by it", async () => {
  const bench = await engineWorkbench({}, { version: "1.5.9" });
  const { root, folder, engine, workbench } = bench;
  const { revision } = workbench.permissionRules.save(
    { allow: ["write_file(*)"], ask: [], deny: ["command(rm)"] },
    undefined,
  );
  const path = join(folder, "a.pdf");
  writeFileSync(path, "%PDF-1.4");
  const chat = bench.chat();
  const attachments = await workbench.files.attachments.attach(chat.id, [path]);
  const send = async (text: string, more: { attachments?: typeof attachments } = {}) => {
    const ending = bench.ending(chat.id);
    await workbench.turns.send(chat.id, { text, ...more });
    expect(await ending).toMatchObject({ status: "completed" });
  };
  await send("Read it", { attachments });

  const homes = join(root, "runtime/zundra/acp", engine.version, chat.id);
  const home = join(homes, readdirSync(homes)[0]!);
  const damage = (...names: string[]) => {
    for (const name of names) writeFileSync(join(home, name), '{"cut');
  };
  const settings = ".gemini/antigravity-cli/settings.json";
  const permissions = () =>
    (JSON.parse(readFileSync(join(home, settings), "utf8")) as { permissions: object }).permissions;
  const forbidden = ["command(rm)", "unsandboxed(*)"];

  workbench.permissionRules.save({ allow: [], ask: [], deny: [] }, revision);
  damage(".zundra-permission-policy.json");
  await send("Go on");
  expect(permissions()).toMatchObject({ allow: [], deny: expect.arrayContaining(forbidden) });
  damage(settings, ".zundra-session.json", ".zundra-extensions.json", ".zundra-media.json");
  damage(".gemini/config/hooks.json", ".gemini/config/zundra-customizations/.files.json");
  await send("Go on again");
  expect(permissions()).toMatchObject({ deny: expect.arrayContaining(forbidden) });

  await send("Read it again", { attachments });
  rmSync(join(home, ".zundra-inputs"), { recursive: true });
  mkdirSync(join(root, "tidy"));
  writeFileSync(join(root, "tidy/SKILL.md"), "---\nname: tidy\ndescription: Tidies.\n---\n");
  workbench.extensions.importSkill(join(root, "tidy"));
  const [skill] = workbench.extensions.effectiveSharedSkills();
  symlinkSync("/etc/hosts", join(skillFolder(skill!.path), "out"));
  workbench.extensions.addMcp({ name: "gone", command: "/gone/server" });
  await send("And without them");
  await send("Read it once more", { attachments });

  const notices = bench.events.flatMap((event) =>
    event.type === "agent-notice" ? [event.title] : [],
  );
  expect(notices.filter((title) => title.includes(".damaged-"))).toHaveLength(7);
  expect(notices.filter((title) => !title.includes(".damaged-"))).toEqual([
    "No response from MCP servers: gone",
    "Left out because it can’t be used: tidy",
    "Left out because it can’t be used: a.pdf",
  ]);
  expect(engine.faults()).toEqual([]);
  expect(bench.problems).toEqual([]);
});

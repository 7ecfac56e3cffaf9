import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { extensionsSnapshotSchema } from "@zundra/protocol/records/extensions";
import { expect, onTestFinished, test, vi } from "vitest";
import { ZundraCustomizations } from "../customizations/customizations.ts";
import { Extensions, noCodexHomes } from "../extensions.ts";
import { Inventory } from "./inventory.ts";
import { NobodyAsksError, ServerChecks } from "./server-checks.ts";

const googleWorkspace = () => ({ isOffered: false, isConnected: false });
const onProblem = (error: unknown) => expect.fail(String(error));

test("a server is asked once, and again only when it has changed or failed", async () => {
  const asked: string[] = [];
  const checks = new ServerChecks(
    async (name) => {
      asked.push(name);
      if (name === "bad") throw new Error("It ended.");
      return { data: [{ name, tools: { plan: { inputSchema: {} } }, authStatus: "unsupported" }] };
    },
    onProblem.bind(undefined, "late"),
  );
  const [good, bad] = ["good", "bad"].map((name) => ({ name, state: "1" }));
  if (!good || !bad) return;
  await checks.ask([good, bad], { again: false });
  await checks.ask([good, bad], { again: false });
  expect(asked).toEqual(["good", "bad"]);
  expect(checks.statusOf(good)).toMatchObject({ tools: { plan: true } });
  expect(checks.statusOf(bad)).toEqual({ name: "bad", hasFailed: true, problem: "It ended." });
  await checks.ask([good, bad], { again: true });
  await checks.ask([{ ...good, state: "2" }], { again: false });
  expect(asked.slice(2)).toEqual(["bad", "good"]);
  expect(checks.statusOf(good)).toBeUndefined();
});

test("a list that is read while a server is being asked waits for the answer, too", async () => {
  let answer: ((status: unknown) => void) | undefined;
  const ask = () => new Promise((resolve) => (answer = resolve));
  const checks = new ServerChecks(ask, onProblem.bind(undefined, "late"), 10_000);
  const server = { name: "slow", state: "" };
  const lists = [1, 2].map(() => checks.ask([server], { again: false }));
  setTimeout(() => answer?.({ data: [{ name: "slow", tools: {} }] }));
  await lists[1];
  expect(checks.statusOf(server)).toMatchObject({ name: "slow" });
});

test("whoever answers late holds up nobody, and is told of", async () => {
  let answer: ((status: unknown) => void) | undefined;
  const onLate = vi.fn<() => void>();
  const late = { name: "late", state: "" };
  const ask = (name: string) =>
    name === "late"
      ? new Promise((resolve) => (answer = resolve))
      : Promise.reject(new NobodyAsksError());
  const checks = new ServerChecks(ask, onLate, 1);
  await checks.ask([late, { name: "other", state: "" }], { again: false });
  expect(checks.statusOf(late)).toBeUndefined();
  answer?.({ data: [{ name: "late", tools: {} }] });
  await vi.waitFor(() => expect(onLate).toHaveBeenCalledOnce());
  expect(checks.statusOf(late)).toMatchObject({ name: "late" });
});

const openInventory = () => {
  const root = mkdtempSync(join(tmpdir(), "zundra-inventory-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const codex = () => noCodexHomes(root);
  const extensions = new Extensions({ root, codex, isAtWork: () => false, onProblem });
  const customizations = new ZundraCustomizations(join(root, "customizations"));
  const inventory = new Inventory({
    root,
    extensions,
    customizations,
    codex,
    googleWorkspace,
    onNews: () => {},
  });
  return { root, extensions, customizations, inventory };
};

test("without an agent everything else is listed, with one sentence and no secret", async () => {
  const { extensions, inventory } = openInventory();
  extensions.addMcp({ name: "soil", command: "node", env: { KEY: "secret-1" } });
  extensions.addMcp({ name: "far", url: "https://a.example", headers: { "X-Key": "secret-2" } });
  extensions.setMcpEnabled("firebase", true);

  const list = extensionsSnapshotSchema.parse(await inventory.list("new"));
  expect(list.errors).toEqual(["Custom servers couldn't be loaded: There is no Codex tool."]);
  expect(JSON.stringify(list)).not.toContain("secret-");
  expect(list.managedMcp).toMatchObject([{ envKeys: ["KEY"] }, { headerKeys: ["X-Key"] }, {}]);
  expect(list.curatedPlugins.filter(({ installed }) => installed)).toMatchObject([
    { id: "firebase-suite", mcpNames: ["firebase"] },
  ]);
  expect(list.pluginSkills).toMatchObject([{ id: "firebase-fullstack", enabled: true }]);
  expect(list.importedSkills).toEqual([]);
});

test("the cloud gets the user's own skills, rules and remote servers, and no link", async () => {
  const { root, extensions, customizations, inventory } = openInventory();
  extensions.curated.ensureCuratedExtensions();
  extensions.addMcp({ name: "soil", command: "node" });
  extensions.addMcp({ name: "far", url: "https://a.example", headers: { "X-Key": "1" } });
  const content = "---\ntrigger: manual\n---\nText";
  customizations.save({ kind: "rules", name: "tidy", content });
  const given = join(root, "plums");
  mkdirSync(join(given, "more"), { recursive: true });
  writeFileSync(join(given, "SKILL.md"), "---\nname: Plums\n---\n");
  writeFileSync(join(given, "more/notes.md"), "blue");
  extensions.importSkill(given);
  const copy = join(root, "imported-skills/plums");
  writeFileSync(join(copy, ".env.local"), "KEY=1");

  const { entries, remoteMcp, paths } = await inventory.cloudExtensionSnapshot();
  expect(entries).toMatchObject([{ kind: "skill", name: "Plums" }, { id: "rule-tidy" }]);
  expect(entries[0]?.files.map(({ path }) => path).toSorted()).toEqual([
    "SKILL.md",
    "more/notes.md",
  ]);
  expect(remoteMcp).toEqual([
    { name: "far", url: "https://a.example", enabled: true, headers: { "X-Key": "1" } },
  ]);
  expect(Object.values(paths)).toEqual([copy]);
  symlinkSync(root, join(copy, "away"));
  await expect(inventory.cloudExtensionSnapshot()).rejects.toThrow("not a regular file");
});

test("what can't be read costs its own rows and one sentence", async () => {
  const { extensions, inventory } = openInventory();
  extensions.addMcp({ name: "soil", command: "node" });
  vi.spyOn(extensions.skills, "read").mockImplementation(() => {
    throw new Error("The disk is gone.");
  });
  const { managedMcp, importedSkills, errors } = await inventory.list();
  expect(managedMcp).toHaveLength(1);
  expect(importedSkills).toEqual([]);
  expect(errors).toEqual(["Built-in skills couldn't be loaded: The disk is gone."]);
});

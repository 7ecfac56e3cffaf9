import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { extensionsSnapshotSchema } from "@zundra/protocol/records/extensions";
import { expect, onTestFinished, test, vi } from "vitest";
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
  expect(checks.statusOf(bad)).toEqual({ name: "bad", hasFailed: true });
  await checks.ask([good, bad], { again: true });
  await checks.ask([{ ...good, state: "2" }], { again: false });
  expect(asked.slice(2)).toEqual(["bad", "good"]);
  expect(checks.statusOf(good)).toBeUndefined();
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

test("without an agent everything else is listed, with one sentence and no secret", async () => {
  const root = mkdtempSync(join(tmpdir(), "zundra-inventory-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const codex = () => noCodexHomes(root);
  const extensions = new Extensions({ root, codex, isAtWork: () => false, onProblem });
  const inventory = new Inventory({ root, extensions, codex, googleWorkspace, onNews: () => {} });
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

import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Agents } from "../../main/workbench/agents/agents.ts";
import { CoreEngine } from "../../main/workbench/provisioning/core-engine.ts";
import { ToolReplacements } from "../../main/workbench/provisioning/tool-replacements.ts";
import { openWorkbench } from "../agent-workbench.ts";
import { realCodex } from "../real-codex.ts";

/** A Workbench on the user's own Codex, which others may replace. */
async function workbenchOnOwnCodex() {
  const { executable } = await realCodex();
  const replacements = new ToolReplacements();
  const install = (root: string) => {
    rmSync(join(root, "tool"), { recursive: true, force: true });
    cpSync(dirname(dirname(executable)), join(root, "tool"), { recursive: true });
  };
  const bench = await openWorkbench({}, async (root) => {
    const own = join(root, "tool/bin/codex");
    install(root);
    const core = new CoreEngine({ root, candidates: [own], startupCheck: async () => {} });
    return {
      maker: undefined,
      engines: {
        core,
        replacements,
        getCoreBinary: () => core.binary,
        dependencies: core.dependencies,
        templatePath: join(import.meta.dirname, "../../resources/codex-model-template.json"),
        engineEnv: async () => ({ HOME: root }),
      },
      makeAgents: (surroundings) => new Agents(surroundings),
      sessions: { gemini: "", maker: "" },
    };
  });
  const own = join(bench.root, "tool/bin/codex");
  return { bench, replacements, own, install: () => install(bench.root) };
}

test("chats go on when their Codex was replaced, wait while the program does that, and say what is missing", async () => {
  const { bench, replacements, own, install } = await workbenchOnOwnCodex();
  const { id } = bench.chat();
  expect(await bench.take(id, "Hello")).toMatchObject({ status: "completed" });

  install();
  expect(await bench.take(id, "Hello again")).toMatchObject({ status: "completed" });

  replacements.begin("codex");
  const waiting = bench.take(id, "And now?");
  const turn = async () => (await bench.workbench.store.open(id)).turns.at(-1);
  await expect.poll(turn).toMatchObject({ retry: "Updating" });
  install();
  replacements.end("codex");
  expect(await waiting).toMatchObject({ status: "completed" });

  const order = ["-e", "setTimeout(() => {}, 60_000)", "npm", "install", "@openai/codex"];
  const npm = spawn(process.execPath, order);
  onTestFinished(() => void npm.kill());
  rmSync(own);
  const patient = bench.take(id, "Are you new?");
  await expect.poll(turn).toMatchObject({ retry: "Updating" });
  install();
  expect(await patient).toMatchObject({ status: "completed" });
  npm.kill();
  await once(npm, "exit");

  writeFileSync(own, "#!/bin/sh\necho codex-cli 9.9.9\n", { mode: 0o755 });
  await expect(bench.take(id, "Still there?")).rejects.toThrow("Local components required: Codex");
  install();
  expect(await bench.take(id, "Hello!")).toMatchObject({ status: "completed" });
});

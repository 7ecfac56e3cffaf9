import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readProtocolContract } from "@zundra/gateway/codex-contract";
import { runProbe } from "@zundra/gateway/executables";
import { run } from "@zundra/system/run";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { makeProbeWorkbench } from "../../main/workbench/codex/startup-probe.ts";
import { CoreEngine } from "../../main/workbench/provisioning/core-engine.ts";
import pinned from "../../main/workbench/provisioning/pinned-agents.json";
import { startupCheckWith } from "../../main/workbench/provisioning/startup-check.ts";
import { codexEnvironment, realCodex, type RealCodex } from "../real-codex.ts";
import { dependenciesFrom, serveArchive, type LoopbackRegistry } from "./loopback-registry.ts";

let codex: RealCodex;
let registry: LoopbackRegistry;
beforeAll(async () => {
  codex = await realCodex();
  registry = await serveArchive(codex.archive);
}, 180_000);
afterAll(() => registry.close());

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zundra-codex-test-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Prepares Codex in another program, and kills that one as soon as `file` is there. */
async function killPreparation(root: string, file: RegExp): Promise<void> {
  const program = join(import.meta.dirname, "prepare-codex.mjs");
  const child = spawn(process.execPath, [program, root, registry.address], { stdio: "inherit" });
  const ended = once(child, "exit");
  const files = () => readdirSync(root, { recursive: true, encoding: "utf8" });
  await vi.waitUntil(() => files().some((name) => file.test(name)), {
    timeout: 30_000,
    interval: 5,
  });
  child.kill("SIGKILL");
  expect(await ended).toEqual([null, "SIGKILL"]);
}

it("Codex is fetched in ranges, proven and ready to run, however often it was killed before", async () => {
  const root = temporaryFolder();
  const runtimes = join(root, "runtime-dependencies");
  mkdirSync(runtimes);
  await killPreparation(runtimes, /runtime\.tgz$/);
  registry.ranges.length = 0;
  await killPreparation(runtimes, /bin.codex/);
  expect(new Set(registry.ranges).size).toBe(8);
  expect(readdirSync(runtimes).toSorted()).toEqual([
    expect.stringMatching(/^zundra-codex-install-/),
    "zundra-codex-package.tgz",
  ]);

  registry.ranges.length = 0;
  const engine = new CoreEngine({
    root,
    dependencies: dependenciesFrom(registry.address, runtimes),
    candidates: [],
    startupCheck: startupCheckWith(makeProbeWorkbench),
  });
  const executable = await engine.start();
  expect(registry.ranges).toEqual([]);
  expect(readdirSync(runtimes)).toEqual([expect.stringMatching(/^codex-/)]);
  const limits = { env: codexEnvironment(), timeoutMs: 10_000, maximumBytes: 10_000 };
  const { stdout } = await run(executable, ["--version"], limits);
  expect(stdout.toString()).toBe(`codex-cli ${pinned.codex.version}\n`);
});

it("the program was written for the protocol that the pinned Codex speaks", async () => {
  // After a new version was tried: `npx vitest run --project program codex -u`.
  const cwd = temporaryFolder();
  const args = ["app-server", "generate-json-schema", "--experimental", "--out", "schema"];
  await runProbe(codex.executable, args, { cwd, timeout: 30_000 });
  const contract = readProtocolContract(join(cwd, "schema"), pinned.codex.version);
  await expect(`${JSON.stringify(contract, null, 2)}\n`).toMatchFileSnapshot(
    "../../resources/runtime-install/codex-protocol.json",
  );
});

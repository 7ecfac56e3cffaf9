import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { AgentUpdateManager } from "./agent-update-manager.ts";
import { bringBack } from "./bring-back.ts";
import { Inspection } from "./inspection.ts";
import { installedByNpm } from "./testing/scripted-npm.ts";
import { UnfinishedUpdates } from "./unfinished-updates.ts";

const inspectionIn = (home: string, bin: string, homebrewPrefixes: string[] = []) =>
  new Inspection({
    appRoot: join(home, "program"),
    home,
    searchPath: `${bin}:/usr/bin:/bin`,
    homebrewPrefixes,
    codexEngine: () => ({ installed: true }),
    ownEngine: async () => undefined,
  });

/** The power was cut while npm replaced Codex 1.0.0, and the next run of the program begins. */
async function startAfterPowerCut() {
  const { home, prefix, npm, codex } = installedByNpm();
  execFileSync(npm, ["install", "--global", "--prefix", prefix, "@openai/codex@1.0.0"]);
  const inspection = inspectionIn(home, join(prefix, "bin"));
  const unfinished = new UnfinishedUpdates(join(home, "unfinished.json"), () => {});
  unfinished.begin(await inspection.inspect("codex-cli"));
  const afterUpdate = vi.fn<() => Promise<void>>(async () => {});
  const manager = new AgentUpdateManager({
    inspection,
    unfinished,
    afterUpdate,
    home,
    busyWith: async () => null,
    resting: () => [],
    downloadInPlaceOf: async () => undefined,
    openAddress: async () => {},
    beforeUpdate: async () => {},
  });
  const packages = join(prefix, "lib/node_modules/@openai");
  return { manager, unfinished, codex, packages, afterUpdate };
}

test("a tool that a power cut has left in pieces is whole again after the next start", async () => {
  const { manager, unfinished, codex, packages, afterUpdate } = await startAfterPowerCut();
  renameSync(join(packages, "codex"), join(packages, ".codex-AbCd1234"));
  mkdirSync(join(packages, "codex"));
  rmSync(codex);
  await manager.repair();
  expect(execFileSync(codex).toString()).toBe("codex-cli 1.0.0\n");
  expect(afterUpdate).toHaveBeenCalledWith("codex-cli", "1.0.0");
  expect(unfinished.all()).toEqual([]);
});

test("a tool that the user has removed since stays away", async () => {
  const { manager, unfinished, codex, packages } = await startAfterPowerCut();
  rmSync(packages, { recursive: true });
  rmSync(codex);
  await manager.repair();
  expect(existsSync(codex)).toBe(false);
  expect(unfinished.all()).toEqual([]);
});

function writeScript(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${text}\n`);
  chmodSync(path, 0o755);
}

test.each(["link", "reinstall"])(
  "a command that Homebrew has taken away comes back by its %s",
  async (order) => {
    const home = mkdtempSync(join(tmpdir(), "zundra-brew-"));
    onTestFinished(() => rmSync(home, { recursive: true, force: true }));
    const tool = join(home, "Cellar/codex/1.0.0/bin/codex");
    const codex = join(home, "bin/codex");
    writeScript(tool, "echo codex-cli 1.0.0");
    writeScript(join(home, "bin/brew"), `[ "$*" = "${order} codex" ] && ln -s ${tool} ${codex}`);
    symlinkSync(tool, codex);
    const inspection = inspectionIn(home, join(home, "bin"), [home]);
    const before = await inspection.inspect("codex-cli");
    expect(before.origin.source).toBe("homebrew");
    rmSync(codex);
    const found = await bringBack(before, {
      inspect: (target) => inspection.inspect(target),
      run: async ({ executable, args }) => {
        try {
          execFileSync(executable, args);
        } catch {
          // The next order may help.
        }
      },
    });
    expect(found.version).toBe("1.0.0");
  },
);

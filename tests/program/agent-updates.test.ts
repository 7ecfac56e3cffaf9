import { execFileSync } from "node:child_process";
import { join } from "node:path";
import type { AgentUpdateOperation } from "@zundra/protocol/records/updates";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  installedByNpm,
  type npmTricks,
} from "../../main/workbench/updates/agents/testing/scripted-npm.ts";
import { RunningProgram } from "./running-program.ts";

const patience = { timeout: 60_000, interval: 200 };

/** A computer on which npm has installed Codex 1.0.0, and knows of 1.1.0. */
function newComputer(trick?: keyof typeof npmTricks) {
  const npm = installedByNpm(trick);
  execFileSync(npm.npm, ["install", "--global", "--prefix", npm.prefix, "@openai/codex@1.0.0"]);
  npm.setTrick();
  const start = async () => {
    const program = await RunningProgram.start(join(npm.home, "zundra"), [], {
      PATH: `${join(npm.prefix, "bin")}:${process.env.PATH}`,
    });
    onTestFinished(async () => {
      await program.quit();
    });
    await program.pageIsThere();
    await program.do(() => {
      const ask = globalThis.fetch;
      globalThis.fetch = async (request, options) => {
        const address = request instanceof Request ? request.url : request.toString();
        return address.startsWith("https://registry.npmjs.org/")
          ? Response.json({ version: "1.1.0" })
          : ask(request, options);
      };
    });
    return program;
  };
  const version = () => execFileSync(npm.codex).toString().trim();
  return { npm, start, version };
}

/** Has the update of Codex begin as its plan shows it. */
async function update(program: RunningProgram): Promise<void> {
  await program.signIn("Ada");
  const plan = 'zundra.agentUpdates.plan("codex-cli")';
  await vi.waitFor(async () => {
    expect(await program.inPage(plan)).toMatchObject({ action: "update", canUpdate: true });
  }, patience);
  await program.inPage(`${plan}.then(({ planId }) => zundra.agentUpdates.execute(planId))`);
}

test("the user's Codex is updated by the npm that has installed it", async () => {
  const { start, version } = newComputer();
  const program = await start();
  await update(program);
  await vi.waitFor(async () => {
    const [operation] = (await program.inPage(
      "zundra.agentUpdates.status()",
    )) as AgentUpdateOperation[];
    expect(operation).toMatchObject({ state: "updated", fromVersion: "1.0.0", toVersion: "1.1.0" });
  }, patience);
  expect(version()).toBe("codex-cli 1.1.0");
});

test("a Codex that a power cut has taken apart is back after the next start", async () => {
  const { npm, start, version } = newComputer("hangs");
  const program = await start();
  await update(program);
  await vi.waitFor(() => expect(npm.isHanging()).toBe(true), patience);
  await program.kill();
  npm.kill();
  expect(version).toThrow("ENOENT");
  await start();
  await vi.waitFor(() => expect(version()).toBe("codex-cli 1.0.0"), patience);
});

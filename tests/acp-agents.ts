import { execFile } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { onTestFinished } from "vitest";
import { inStagingFolder, publishFolder } from "../main/workbench/provisioning/staging.ts";
import type { LoopbackService } from "./doubles/loopback-service.ts";
import { startMessagesDouble } from "./doubles/messages-api.ts";
import type { ScriptedStep } from "./doubles/model-script.ts";
import { startResponsesDouble } from "./doubles/responses-api.ts";
import { agentCaches } from "./real-agents.ts";
import { claudeEnvironment } from "./real-claude.ts";
import { codexEnvironment } from "./real-codex.ts";

/** An agent of somebody else's that speaks the Agent Client Protocol, with a double of its model. */
export interface AcpAgent {
  binary: string;
  args: string[];
  env: Record<string, string | undefined>;
  model: LoopbackService & { script: (prompt: string, steps: ScriptedStep[]) => void };
}

/** Codex, through an adapter with the tool in it. */
export async function acpCodex(): Promise<AcpAgent> {
  const folder = await installed("codex-acp", "0.16.0");
  const model = await startResponsesDouble();
  onTestFinished(() => model.close());
  const env = codexEnvironment();
  const home = join(env.HOME ?? "", "codex");
  mkdirSync(home);
  writeFileSync(join(home, "auth.json"), '{"OPENAI_API_KEY":"key"}');
  const settings = { model: "gpt-5.5", openai_base_url: `${model.url}/v1` };
  const lines = Object.entries(settings).map(
    ([name, value]) => `${name} = ${JSON.stringify(value)}`,
  );
  writeFileSync(join(home, "config.toml"), lines.join("\n"));
  const platform = `${process.platform}-${process.arch}`;
  const binary = join(folder, `@zed-industries/codex-acp-${platform}/bin/codex-acp`);
  return { binary, args: [], env: { ...env, CODEX_HOME: home }, model };
}

/** Claude Code, through an adapter of its own. */
export async function acpClaude(): Promise<AcpAgent> {
  const folder = await installed("claude-agent-acp", "0.23.1");
  const model = await startMessagesDouble();
  onTestFinished(() => model.close());
  const script = join(folder, "@zed-industries/claude-agent-acp/dist/index.js");
  return { binary: process.execPath, args: [script], env: claudeEnvironment(model.url), model };
}

/** Where the package and all that it needs lie. The first test that asks fetches it; it then stays for all others. */
async function installed(name: string, version: string): Promise<string> {
  const cache = join(agentCaches, `${name}-${version}`);
  if (!existsSync(cache)) {
    await inStagingFolder(dirname(cache), "acp", async (staging) => {
      const folder = join(staging, name);
      mkdirSync(folder);
      const source = `@zed-industries/${name}@${version}`;
      const args = ["install", "--prefix", folder, "--ignore-scripts", "--no-audit", "--no-fund"];
      const shell = process.platform === "win32";
      await promisify(execFile)("npm", [...args, source], { shell });
      await publishFolder(folder, cache).catch((error: unknown) => {
        // A test run beside this one may have been quicker.
        if (!existsSync(cache)) throw error;
      });
    });
  }
  return join(cache, "node_modules");
}

/** A folder of the test's own. */
export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "zundra-acp-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

import { execFile } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { journalHomes } from "../../main/workbench/usage/journals/journal-homes.ts";
import { NativeUsageImporter } from "../../main/workbench/usage/journals/native-usage-importer.ts";
import { UsageStore } from "../../main/workbench/usage/usage-store.ts";
import { startMessagesDouble } from "../doubles/messages-api.ts";
import { startResponsesDouble } from "../doubles/responses-api.ts";
import { claudeEnvironment, realClaude } from "../real-claude.ts";
import { codexEnvironment, realCodex } from "../real-codex.ts";

// Each starts the tool several times.
vi.setConfig({ testTimeout: 180_000 });

beforeAll(() => Promise.all([realCodex(), realClaude()]), 180_000);

/** Runs a tool as somebody would in a terminal. */
const run = (executable: string, args: string[], env: NodeJS.ProcessEnv) =>
  new Promise<void>((resolve, reject) => {
    const options = { env, cwd: env.HOME, timeout: 60_000 };
    const tool = execFile(executable, args, options, (error) =>
      error ? reject(error) : resolve(),
    );
    tool.stdin?.end();
  });

async function usedIn(home: string, env: NodeJS.ProcessEnv) {
  const store = new UsageStore(join(home, "zundra"), {
    onProblem: (error) => expect.fail(String(error)),
  });
  const importer = new NativeUsageImporter(store, journalHomes(home, env));
  const { signal } = new AbortController();
  for (let pass = 0; pass < 2; pass += 1) await importer.import({ enabled: true }, signal);
  const { turns, requests } = (await store.summary({ origin: "native" })).lifetime;
  return { turns, requests };
}

test("each request that Codex made outside of the program counts once", async () => {
  const { executable } = await realCodex();
  const maker = await startResponsesDouble();
  onTestFinished(() => maker.close());
  const env = codexEnvironment();
  const home = env.HOME!;
  mkdirSync(join(home, ".codex"));
  writeFileSync(join(home, ".codex/auth.json"), '{"OPENAI_API_KEY":"key"}');
  const settings = `model = "gpt-5.5"\nopenai_base_url = "${maker.url}/v1"\n`;
  writeFileSync(join(home, ".codex/config.toml"), settings);
  maker.script("Look", [
    { calls: [{ name: "exec_command", args: { cmd: "ls" } }] },
    { text: "Done" },
  ]);
  await run(executable, ["exec", "--skip-git-repo-check", "Look"], env);
  await run(executable, ["exec", "--skip-git-repo-check", "resume", "--last", "Look again"], env);
  expect(await usedIn(home, {})).toEqual({ turns: 2, requests: maker.responseRequests().length });
});

test("each request that Claude Code made outside counts once, also of helpers and in forks", async () => {
  const { executable } = await realClaude();
  const maker = await startMessagesDouble();
  onTestFinished(() => maker.close());
  const env = claudeEnvironment(maker.url);
  const helper = { description: "Looks", prompt: "Look", subagent_type: "general-purpose" };
  maker.script("Help", [{ calls: [{ name: "Agent", args: helper }] }, { text: "Done" }]);
  await run(executable, ["-p", "Help me"], env);
  await run(executable, ["-p", "--continue", "--fork-session", "Go on"], env);
  const requests = maker.messageRequests().length;
  expect(requests).toBeGreaterThan(3);
  expect(await usedIn(env.HOME!, env)).toEqual({ turns: 2, requests });
});

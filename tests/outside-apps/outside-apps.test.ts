import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import type { SurfaceStatus } from "@zundra/protocol/records/agents";
import type { UsageSummary } from "@zundra/protocol/records/usage";
import { run } from "@zundra/system/run";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { startGeminiDouble } from "../doubles/gemini-api.ts";
import { startMessagesDouble } from "../doubles/messages-api.ts";
import { startResponsesDouble } from "../doubles/responses-api.ts";
import { RunningProgram } from "../program/running-program.ts";
import { realAgent } from "../real-agents.ts";

beforeAll(async () => {
  await Promise.all([realAgent("codex"), realAgent("claude")]);
}, 300_000);

const question = "Who are you?";

/** A user with both tools, whose makers' models answer them, and a program with a Gemini key. */
async function openComputer() {
  const folder = mkdtempSync(join(tmpdir(), "zundra-outside-"));
  const [gemini, claudeMaker, codexMaker] = await Promise.all([
    startGeminiDouble(),
    startMessagesDouble(),
    startResponsesDouble(),
  ]);
  gemini.script(question, [{ text: "Gemini" }]);
  claudeMaker.script(question, [{ text: "Claude" }]);
  codexMaker.script(question, [{ text: "GPT" }]);

  for (const name of ["bin", "claude", "codex", "work"]) mkdirSync(join(folder, name));
  for (const agent of ["claude", "codex"] as const) {
    symlinkSync((await realAgent(agent)).executable, join(folder, "bin", agent));
  }
  const config = join(folder, "codex", "config.toml");
  const settings = join(folder, "claude", "settings.json");
  writeFileSync(join(folder, "codex", "auth.json"), '{"OPENAI_API_KEY":"key"}');
  writeFileSync(config, `# Mine\nmodel = "gpt-5.5"\nopenai_base_url = "${codexMaker.url}/v1"\n`);
  writeFileSync(settings, '{"apiKeyHelper": "echo key", "cleanupPeriodDays": 9}');

  const env = {
    PATH: [join(folder, "bin"), process.env.PATH].join(delimiter),
    HOME: folder,
    CODEX_HOME: join(folder, "codex"),
    CLAUDE_CONFIG_DIR: join(folder, "claude"),
  };
  const programs: RunningProgram[] = [];
  onTestFinished(async () => {
    for (const program of programs) await program.kill();
    await Promise.all([gemini, claudeMaker, codexMaker].map((service) => service.close()));
    await vi.waitFor(() => rmSync(folder, { recursive: true, force: true }), { timeout: 30_000 });
  });

  const start = async () => {
    const more = { ...env, ZUNDRA_TEST_GEMINI_URL: gemini.url };
    const program = await RunningProgram.start(join(folder, "home"), [], more);
    programs.push(program);
    await program.pageIsThere();
    return program;
  };
  /** What a tool says that is started by hand. */
  const asks = async (tool: string, ...args: string[]) => {
    const own = {
      ...env,
      ANTHROPIC_BASE_URL: claudeMaker.url,
      DISABLE_AUTOUPDATER: "1",
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    };
    const options = { cwd: join(folder, "work"), timeoutMs: 60_000, maximumBytes: 2 ** 24 };
    const end = await run(join(folder, "bin", tool), args, { ...options, env: own, input: "" });
    return end.stdout.toString().trim() || end.stderr.toString();
  };
  const claude = (...args: string[]) => asks("claude", "--print", question, ...args);
  const codex = (...args: string[]) =>
    asks("codex", "exec", "--skip-git-repo-check", ...args, question);
  return { folder, gemini, config, settings, start, claude, codex };
}

test("the user's own tools work on Gemini while connected, and as before when the program was killed", async () => {
  const { folder, gemini, config, settings, start, claude, codex } = await openComputer();
  const before = [config, settings].map((path) => readFileSync(path, "utf8"));
  const program = await start();
  await program.signIn("Ada");
  await program.inPage(`zundra.key.set(${JSON.stringify(gemini.key)})`);
  const states = async () =>
    ((await program.inPage("zundra.surfaces.status()")) as SurfaceStatus[]).map(
      ({ id, installed, state }) => [id, installed, state],
    );
  expect(await states()).toEqual([
    ["claude-code-cli", true, "inactive"],
    ["claude-app", false, "inactive"],
    ["codex-cli", true, "inactive"],
    ["codex-app", false, "inactive"],
  ]);
  await program.inPage('zundra.surfaces.apply("claude-code-cli")');
  await program.inPage('zundra.surfaces.apply("codex-cli")');
  expect(await claude("--model", "gemini-3.8-flash")).toBe("Gemini");
  expect(await codex("--profile", "gemini-4-argon")).toBe("Gemini");
  // The tools' own journals tell of the same requests.
  await program.inPage("zundra.usage.import({ enabled: true })");
  const { totals } = (await program.inPage("zundra.usage.summary()")) as UsageSummary;
  const requests = gemini.contentRequests().length;
  expect(totals).toMatchObject({ requests, turns: 2, sessions: 2 });
  expect(await codex()).toBe("GPT");
  const { claudePort } = (await program.inPage("zundra.gateway.status()")) as {
    claudePort: number;
  };
  const stranger = await fetch(`http://127.0.0.1:${claudePort}/v1/models`);
  expect(stranger.status).toBe(401);

  writeFileSync(config, `${readFileSync(config, "utf8")}\n[tui]\nanimations = false\n`);
  await program.kill();
  await vi.waitFor(
    () => expect(existsSync(join(folder, "home", "session.json"))).toBe(false),
    10_000,
  );
  expect(readFileSync(config, "utf8")).toBe(`${before[0]}\n[tui]\nanimations = false\n`);
  expect(readFileSync(settings, "utf8")).toBe(before[1]);
  expect([await claude(), await codex()]).toEqual(["Claude", "GPT"]);
});

import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { EngineRuntime } from "../../main/workbench/engine/engine-runtime.ts";
import { directInference } from "../../main/workbench/engine/session/inference.ts";
import type { RuntimeTurnInput } from "../../main/workbench/turns/runtime-contract.ts";
import { installEngineDouble } from "../doubles/engine/engine-double.ts";
import { PlainClient } from "../doubles/engine/plain-client.ts";
import { plainEnvironment, plainHome } from "../doubles/engine/plain-home.ts";
import { startGeminiDouble } from "../doubles/gemini-api.ts";
import { type Benchmark, inTurns } from "./benchmark.ts";

const root = realpathSync(mkdtempSync(join(tmpdir(), "zundra-bench-engine-")));
const engine = installEngineDouble(join(root, "bin"));
const gemini = await startGeminiDouble();

function makeSkill(name: string): { path: string } {
  const path = join(root, "skills", name);
  mkdirSync(join(path, "scripts"), { recursive: true });
  for (const file of ["SKILL.md", "more.md", "scripts/a.py", "scripts/b.py"]) {
    writeFileSync(join(path, file), "What to do. ".repeat(500));
  }
  return { path };
}

/** When the engine has got the last prompt. */
function promptedAt(): number {
  const prompts = engine.record("received").filter((entry) => {
    return (entry.message as { method?: string }).method === "session/prompt";
  });
  return Number(prompts.at(-1)?.at);
}

async function measure() {
  const skills = Array.from({ length: 40 }, (_, index) => makeSkill(`skill-${index}`));
  const runtime = new EngineRuntime({
    home: join(root, "runtime"),
    resolve: async () => ({ binary: engine.executable, version: engine.version }),
    startInference: () =>
      directInference({ getKey: () => gemini.key, getGeminiBaseUrl: () => gemini.url }),
    getCapabilities: () => ({ googleSearch: true, urlContext: true, imageGeneration: false }),
  });
  let end: (() => void) | undefined;
  runtime.onEvent(({ type }) => type === "completed" && end?.());
  let chats = 0;

  const send = async () => {
    const input = {
      chatId: `chat-${(chats += 1)}`,
      turnId: "turn",
      cwd: mkdtempSync(join(root, "folder-")),
      prompt: "Hello",
      routingPrompt: "Hello",
      model: "gemini-4-hydrogen",
      effort: "medium",
      permission: "ask",
      executionMode: "default",
      scope: "folder",
      attachments: [],
      extraDirs: [],
      mcpServers: {},
      skills,
      mayWrite: Promise.resolve(),
    };
    const ended = new Promise<void>((resolve) => (end = resolve));
    const begun = Date.now();
    await runtime.send(input as unknown as RuntimeTurnInput);
    await ended;
    return promptedAt() - begun;
  };

  /** With a home that lies ready. */
  const sendByHand = async () => {
    const cwd = mkdtempSync(join(root, "folder-"));
    const { home } = plainHome(engine, root, cwd);
    const args = ["acp", "--sandbox", "--disable-telemetry", "--log-file", "/dev/null"];
    const begun = Date.now();
    const client = new PlainClient(
      engine.executable,
      args,
      cwd,
      plainEnvironment(engine, home, gemini),
    );
    await client.request("initialize", {
      protocolVersion: 1,
      clientInfo: { name: "zundra", title: "Zundra", version: "0.2.9" },
      clientCapabilities: {
        fs: { readTextFile: false, writeTextFile: false },
        terminal: false,
        elicitation: { form: {}, url: {} },
        session: { compaction: {}, notices: {} },
      },
    });
    const systemPrompt = { mode: "append", content: [{ type: "text", text: "Be kind." }] };
    const { result } = await client.request("session/new", { cwd, mcpServers: [], systemPrompt });
    const { sessionId } = result ?? {};
    await client.request("session/prompt", {
      sessionId,
      prompt: [{ type: "text", text: "Hello" }],
    });
    const time = promptedAt() - begun;
    await client.request("session/close", { sessionId });
    await client.end();
    return time;
  };
  await send();
  const times = await inTurns(9, send, sendByHand);
  const faults = engine.faults();
  if (faults.length > 0) throw new Error(faults.join("\n"));
  return times;
}

export default [
  {
    what: "Zundra's first prompt in a chat, with 40 skills",
    against: "the engine started by hand",
    aim: 1.6,
    measure,
  },
] satisfies Benchmark[];

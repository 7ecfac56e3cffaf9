import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type {
  RuntimeEvent,
  RuntimeTurnInput,
} from "../../main/workbench/contracts/runtime-contract.ts";
import { EngineRuntime } from "../../main/workbench/engine/engine-runtime.ts";
import { systemProbe } from "../../main/workbench/engine/processes/process-probe.ts";
import { startInference } from "../../main/workbench/engine/relay/inference-relay.ts";
import { installEngineDouble } from "../doubles/engine/engine-double.ts";
import { PlainClient } from "../doubles/engine/plain-client.ts";
import { plainEnvironment, plainHome } from "../doubles/engine/plain-home.ts";
import { startGeminiDouble } from "../doubles/gemini-api.ts";
import { type Benchmark, inTurns, middleOf, watchPauses } from "./benchmark.ts";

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

/** Gives a function that sends a message in a chat of its own, and settles when the turn has ended. */
function openRuntime(
  skills: readonly { path: string }[],
  listen: (event: RuntimeEvent) => void = () => undefined,
) {
  const runtime = new EngineRuntime({
    home: join(root, "runtime"),
    resolve: async () => ({ binary: engine.executable, version: engine.version }),
    startInference: (additions) =>
      startInference({
        ...additions,
        probe: systemProbe(),
        getKey: () => gemini.key,
        getGeminiBaseUrl: () => gemini.url,
      }),
    getCapabilities: () => ({ googleSearch: true, urlContext: true, imageGeneration: false }),
  });
  let end: (() => void) | undefined;
  runtime.onEvent(listen);
  runtime.onEvent(({ type }) => type === "completed" && end?.());
  let chats = 0;
  return async (): Promise<void> => {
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
    await runtime.send(input as unknown as RuntimeTurnInput);
    await ended;
  };
}

/** For how long nothing else could happen, at most, while the engine floods the program. */
async function longestPause(): Promise<number> {
  engine.strike({ name: "flood", value: { perSecond: 2000, seconds: 2 } });
  let stopWatching: (() => number) | undefined;
  let longest = Infinity;
  const converse = openRuntime([], ({ type }) => {
    if (type === "delta") stopWatching ??= watchPauses();
    if (type === "completed") longest = stopWatching?.() ?? Infinity;
  });
  await converse();
  return longest;
}

async function measure() {
  const converse = openRuntime(
    Array.from({ length: 40 }, (_, index) => makeSkill(`skill-${index}`)),
  );
  const send = async () => {
    const begun = Date.now();
    await converse();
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
  {
    what: "Longest pause while the engine tells 2,000 things a second",
    against: "a frame of 16 ms",
    aim: 1,
    measure: async () => ({ ours: await middleOf(longestPause), theirs: 16 }),
  },
] satisfies Benchmark[];

import { EventEmitter, once } from "node:events";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { launch } from "@zundra/system/owned-process";
import { ClaudeCode } from "../../main/workbench/claude/claude-code.ts";
import type {
  AgentRuntime,
  RuntimeTurnInput,
} from "../../main/workbench/contracts/runtime-contract.ts";
import { InferenceGate } from "../../main/workbench/inference-gate.ts";
import type { AgentSurroundings } from "../../main/workbench/workbench-options.ts";
import { startMessagesDouble } from "../doubles/messages-api.ts";
import { realAgent } from "../real-agents.ts";
import { type Benchmark, inTurns } from "./benchmark.ts";

const model = "claude-sonnet-5-5";
const { executable } = await realAgent("claude");
const service = await startMessagesDouble();
const root = mkdtempSync(join(tmpdir(), "zundra-bench-claude-"));

function openRuntime(): AgentRuntime {
  const options = {
    root,
    engines: {
      dependencies: { bundledClaude: () => undefined, cachedClaude: () => executable },
      testAddresses: { anthropic: service.url },
    },
  };
  const tools = { forCodex: {} };
  const gate = new InferenceGate();
  const surroundings = { options, gate, tools } as unknown as AgentSurroundings;
  return new ClaudeCode(surroundings, { local: () => [] }).runtimeFor({ agent: "claude", model });
}

/** How long it takes until the service is asked for an answer. */
async function timeAsking(start: () => unknown): Promise<number> {
  const { length } = service.messageRequests();
  const begun = performance.now();
  start();
  while (service.messageRequests().length === length) await sleep(1);
  return performance.now() - begun;
}

async function measure() {
  const runtime = openRuntime();
  const home = join(root, "runtime/claude/engines/2.1.316");
  const config = join(home, "native/config");
  mkdirSync(config, { recursive: true, mode: 0o700 });
  writeFileSync(
    join(home, ".zundra-runtime.json"),
    JSON.stringify({ format: 1, engineVersion: "2.1.316" }),
  );
  writeFileSync(join(config, "settings.json"), JSON.stringify({ apiKeyHelper: "echo key" }));

  let sessionId: string | undefined;
  const ends = new EventEmitter();
  runtime.onEvent((event) => {
    if (event.type === "session") sessionId = event.sessionId;
    if (event.type === "completed") ends.emit("end");
  });
  const take = async () => {
    const ended = once(ends, "end");
    const input = {
      chatId: "chat",
      turnId: "turn",
      cwd: root,
      prompt: "Hello",
      routingPrompt: "Hello",
      model,
      effort: "low",
      permission: "ask",
      executionMode: "default",
      nativeAccount: true,
      attachments: [],
      extraDirs: [],
      skills: [],
      mcpServers: {},
      mayWrite: Promise.resolve(),
      sessionId,
    };
    const time = await timeAsking(() => runtime.send(input as unknown as RuntimeTurnInput));
    await ended;
    return time;
  };
  const resumeBare = async () => {
    const settings = `--settings=${join(config, "settings.json")}`;
    const args = [
      "--print",
      "--setting-sources=",
      `--model=${model}`,
      settings,
      `--resume=${sessionId}`,
    ];
    const env = {
      PATH: process.env.PATH,
      HOME: join(home, "native/user"),
      CLAUDE_CONFIG_DIR: config,
      ANTHROPIC_BASE_URL: service.url,
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    };
    const tool = launch(executable, args, { cwd: root, env });
    tool.stdout.resume();
    tool.stderr.resume();
    const time = await timeAsking(() => tool.stdin.end("Hello"));
    await tool.ended;
    return time;
  };
  await take();
  return inTurns(9, take, resumeBare);
}

export default [
  {
    what: "second turn of a Claude chat, until its model is asked",
    against: "claude --print --resume",
    aim: 1.1,
    measure,
  },
] satisfies Benchmark[];

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import {
  type AppServerMessage,
  CodexRpc,
} from "../../main/workbench/codex/app-server-connection.ts";
import type { AgentRuntime } from "../../main/workbench/contracts/runtime-contract.ts";
import type { RuntimeDependencies } from "../../main/workbench/provisioning/runtime-dependencies.ts";
import { startResponsesDouble } from "../doubles/responses-api.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";
import { realAgent } from "../real-agents.ts";
import { type Benchmark, inTurns } from "./benchmark.ts";

const model = "gpt-5.5";
const { executable } = await realAgent("codex");
const maker = await startResponsesDouble();

// The tool's sandbox hides what lies below the system's temporary folder.
const cache = join(homedir(), ".cache", "zundra-bench");
mkdirSync(cache, { recursive: true });
const home = mkdtempSync(join(cache, "turns-"));
process.once("exit", () => rmSync(home, { recursive: true, force: true }));

function signIn(codexHome: string): void {
  mkdirSync(codexHome, { recursive: true, mode: 0o700 });
  writeFileSync(join(codexHome, "auth.json"), '{"OPENAI_API_KEY":"key"}');
}

function makeFolder(files: number): string {
  const folder = join(home, `${files} files`);
  mkdirSync(folder);
  for (let file = 0; file < files; file += 1) {
    writeFileSync(join(folder, `${file}.txt`), `Line ${file}\n`.repeat(100));
  }
  return folder;
}

/** The tool alone. Gives the time from a message to the last word of its answer. */
async function bareTool(cwd: string) {
  const codexHome = join(home, "bare");
  signIn(codexHome);
  writeFileSync(join(codexHome, "config.toml"), `openai_base_url = "${maker.url}"\n`);
  const rpc = new CodexRpc();
  await rpc.start({ bin: executable, codexHome, token: "", cwd });
  const started = await rpc.request("thread/start", { cwd, model, sandbox: "read-only" });
  const { id: threadId } = (started as { thread: { id: string } }).thread;
  const run = () =>
    new Promise<number>((resolve) => {
      const start = performance.now();
      const listen = ({ method, params }: AppServerMessage) => {
        const { item } = (params ?? {}) as { item?: { type: string } };
        if (method !== "item/completed" || item?.type !== "agentMessage") return;
        rpc.off("message", listen);
        resolve(performance.now() - start);
      };
      rpc.on("message", listen);
      void rpc.request("turn/start", { threadId, input: [{ type: "text", text: "Hi" }] });
    });
  return { run, stop: () => rpc.stop() };
}

const root = join(home, "workbench");
signIn(join(root, "runtime/codex-native"));
const { workbench } = testWorkbench(
  {} as AgentRuntime,
  {
    engines: {
      getCoreBinary: () => executable,
      dependencies: { on: () => {} } as unknown as RuntimeDependencies,
      templatePath: "",
      testAddresses: { openai: maker.url },
    },
    makeAgents: undefined,
  },
  root,
);

/** The same in a chat. */
function chatIn(cwd: string): () => Promise<number> {
  const options = { agent: "codex", model, scope: "folder", cwd } as const;
  const { id } = workbench.chats.create(options);
  return async () => {
    const start = performance.now();
    const { turn } = await workbench.turns.send(id, { text: "Hi" });
    const hasAnswer = () =>
      turn.items.some(({ type, status }) => type === "agentMessage" && status === "completed");
    while (!hasAnswer()) await new Promise(setImmediate);
    const time = performance.now() - start;
    await workbench.turns.running(id)?.ended;
    return time;
  };
}

async function measure(files: number, allowedMs: number) {
  const folder = makeFolder(files);
  const tool = await bareTool(folder);
  const ours = chatIn(folder);
  for (const run of [ours, tool.run, ours, tool.run]) await run();
  const times = await inTurns(9, ours, tool.run);
  await tool.stop();
  await workbench.ending.stop();
  return { ours: times.ours, theirs: times.theirs + allowedMs };
}

export default [
  {
    what: "an answer of Codex in a folder of 100 files",
    against: "the tool alone, and 100 ms",
    aim: 1,
    measure: () => measure(100, 100),
  },
  {
    what: "an answer of Codex in a folder of 4,000 files",
    against: "the tool alone, and 500 ms",
    aim: 1,
    measure: () => measure(4000, 500),
  },
] satisfies Benchmark[];

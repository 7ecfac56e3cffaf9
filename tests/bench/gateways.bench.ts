import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { createClaudeGateway } from "@zundra/gateway/claude-gateway";
import { listenOnLoopback } from "@zundra/system/loopback-server";
import { type Benchmark, middle } from "./benchmark.ts";

interface Asked {
  firstMs: number;
  tokens: number;
}

const load = fork(join(import.meta.dirname, "gateway-load.mjs"));
process.once("exit", () => load.kill());
const [servicePort] = (await once(load, "message")) as [number];

let tokensWanted = 1;
const service = `http://127.0.0.1:${servicePort}`;
const gateway = createClaudeGateway({
  apiKey: () => String(tokensWanted),
  geminiBaseUrl: () => service,
  getCapabilities: () => ({}),
  localToken: "token",
});
const gatewayUrl = `http://127.0.0.1:${await listenOnLoopback(gateway)}/v1/messages`;

/** A conversation of so many bytes, half of it what tools have said. */
function conversation(bytes: number): string {
  const words = "The agent wrote the “report” and moved its files.\n".repeat(40);
  const rounds = Math.ceil(bytes / 2 / Buffer.byteLength(words));
  const messages = Array.from({ length: rounds }, (_, index) => {
    const id = `call-${index}`;
    const call = { type: "tool_use", id, name: "Read", input: { path: words } };
    const result = { type: "tool_result", tool_use_id: id, content: words };
    return [
      { role: "assistant", content: [call] },
      { role: "user", content: [result] },
    ];
  });
  const prompt = { role: "user", content: "Go on." };
  const body = { model: "gemini-4-neon", stream: true, max_tokens: 100 };
  return JSON.stringify({ ...body, messages: [prompt, ...messages.flat(), prompt] });
}

async function ask(url: string, body: string, tokens = 1): Promise<Asked> {
  tokensWanted = tokens;
  const headers = { authorization: "Bearer token", "x-goog-api-key": String(tokens) };
  load.send({ url, headers, body });
  const [asked] = (await once(load, "message")) as [Asked];
  if (asked.tokens !== tokens) throw new Error(`${asked.tokens} of ${tokens} tokens came.`);
  return asked;
}

/** How long the program can't do anything else while `work` goes on. */
async function longestHold(work: Promise<unknown>): Promise<number> {
  const state = { isOver: false };
  let longest = 0;
  const over = work.finally(() => (state.isOver = true));
  for (let last = performance.now(); !state.isOver;) {
    await new Promise((resolve) => setImmediate(resolve));
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  await over;
  return longest;
}

const short = conversation(100_000);
const long = conversation(4_000_000);

const benchmarks: Benchmark[] = [
  {
    what: "first token of 100 KB: what a gateway adds",
    against: "5 ms",
    aim: 1,
    async measure() {
      const times = { through: [] as number[], direct: [] as number[] };
      for (let round = 0; round < 40; round += 1) {
        times.through.push((await ask(gatewayUrl, short)).firstMs);
        times.direct.push((await ask(service, short)).firstMs);
      }
      // The quickest: on a busy computer each of two more hops can wait for longer than that.
      return { ours: Math.min(...times.through) - Math.min(...times.direct), theirs: 5 };
    },
  },
  {
    what: "a request of 4 MB: longest hold of the program",
    against: "a frame of 16.7 ms",
    aim: 1,
    async measure() {
      const holds: number[] = [];
      for (let round = 0; round < 15; round += 1)
        holds.push(await longestHold(ask(gatewayUrl, long)));
      return { ours: middle(holds), theirs: 16.7 };
    },
  },
  {
    what: "2,000 tokens a second: load of one core",
    against: "a tenth of it",
    aim: 1,
    async measure() {
      const start = performance.now();
      const before = process.cpuUsage();
      await ask(gatewayUrl, short, 6_000);
      const { user, system } = process.cpuUsage(before);
      return { ours: (user + system) / 1_000 / (performance.now() - start), theirs: 0.1 };
    },
  },
];
export default benchmarks;

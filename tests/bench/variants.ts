import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { launch } from "@zundra/system/owned-process";
import { startMessagesDouble } from "../doubles/messages-api.ts";
import { realAgent } from "../real-agents.ts";
const { executable } = await realAgent("claude");
const service = await startMessagesDouble();
const root = mkdtempSync(join(tmpdir(), "zundra-bench-claude-"));
const config = join(root, "config"); mkdirSync(config);
writeFileSync(join(config, "settings.json"), JSON.stringify({ apiKeyHelper: "echo key" }));
writeFileSync(join(root, "mcp.json"), '{"mcpServers":{}}');
const model = "claude-sonnet-5-5";
const base = { PATH: process.env.PATH, HOME: join(root, "user"), CLAUDE_CONFIG_DIR: config, ANTHROPIC_BASE_URL: service.url, CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1" };
const bare = ["--print", "--setting-sources=", `--model=${model}`, `--settings=${join(config, "settings.json")}`];
const id = crypto.randomUUID();
async function run(args: string[], env: object, stream: "no" | "direct" | "init") {
  const { length } = service.messageRequests();
  const t0 = performance.now();
  const tool = launch(executable, args, { cwd: root, env: { ...base, ...env } });
  tool.stderr.resume();
  const say = (m: object) => tool.stdin.write(JSON.stringify(m) + "\n");
  const user = { type: "user", session_id: "", parent_tool_use_id: null, message: { role: "user", content: [{ type: "text", text: "Hello" }] } };
  let out = "";
  let initAt = 0;
  tool.stdout.on("data", (d) => { out += String(d); if (!initAt && out.includes("control_response")) { initAt = performance.now() - t0; say(user); } if (out.includes('"type":"result"')) tool.stdin.end(); });
  if (stream === "no") tool.stdin.end("Hello");
  if (stream === "direct") say(user);
  if (stream === "init") say({ type: "control_request", request_id: "i", request: { subtype: "initialize", hooks: null, forwardSubagentText: true } });
  while (service.messageRequests().length === length) await sleep(1);
  const t = performance.now() - t0;
  await tool.ended;
  return t;
}
const sj = ["--input-format=stream-json", "--output-format=stream-json", "--verbose"];
const variants: Record<string, () => Promise<number>> = {
  bare: () => run([...bare, `--resume=${id}`], {}, "no"),
  direct: () => run([...bare, ...sj, `--resume=${id}`], {}, "direct"),
  init: () => run([...bare, ...sj, `--resume=${id}`], {}, "init"),
  initPerm: () => run([...bare, ...sj, "--include-partial-messages", "--permission-prompt-tool=stdio", "--permission-mode=manual", `--resume=${id}`], {}, "init"),
  initMcp: () => run([...bare, ...sj, "--strict-mcp-config", `--mcp-config=${root}/mcp.json`, `--resume=${id}`], {}, "init"),
  initEnv: () => run([...bare, ...sj, `--resume=${id}`], { CLAUDE_CODE_SDK_READS_SESSION_STATE: "1", CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: "1", CLAUDE_CODE_DISABLE_FILE_MENTIONS: "1", CLAUDE_CODE_DISABLE_GIT_INSTRUCTIONS: "1", CLAUDE_CODE_ENABLE_TODO_TOOLS: "1", CLAUDE_CODE_ENABLE_TASKS: "0", CLAUDE_CODE_DISABLE_AUTO_MEMORY: "1", DISABLE_AUTOUPDATER: "1", CLAUDE_CODE_ATTRIBUTION_HEADER: "0" }, "init"),
};
await run([...bare, `--session-id=${id}`], {}, "no");
const times: Record<string, number[]> = {};
for (let i = 0; i < 7; i++) for (const [n, f] of Object.entries(variants)) (times[n] ??= []).push(await f());
export default Object.entries(times).map(([n, t]) => [n, Math.round(t.toSorted((a, b) => a - b)[3]!), Math.round(Math.min(...t))]);

import { execSync } from "node:child_process";
import { writeFileSync, appendFileSync, rmSync, mkdirSync, existsSync, readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "vitest";
import { claudeWorkbench } from "./claude-workbench.ts";
const log = (...a: unknown[]) => appendFileSync("/tmp/claude-work/second.txt", a.map((x) => typeof x === "string" ? x : JSON.stringify(x)).join(" ") + "\n");
const brief = (t: any) => [t.status, t.error, t.handoff, t.nativeBilling, t.items.map((i: any) => [i.type, i.status, i.text ?? i.summary ?? i.command ?? i.plan ?? i.name, i.result, i.error, i.items?.map((j: any) => [j.type, j.status, j.text ?? j.command])])];
test("signed out", async () => {
  const claude = await claudeWorkbench();
  rmSync(join(claude.home, "native/config/settings.json"));
  const chat = await claude.chat({ model: "claude-sonnet-5-5" });
  log("OUT", brief(await claude.take(chat.id, "Hi")));
}, 60000);
test("elicit", async () => {
  const everything = join(import.meta.dirname, "../../node_modules/@modelcontextprotocol/server-everything/dist/index.js");
  const claude = await claudeWorkbench();
  const { gemini: model } = claude;
  const chat = await claude.chat({});
  const runtime = (claude.workbench.agents as any).runtimeFor(chat);
  const send = runtime.send.bind(runtime);
  runtime.send = (input: any) => send({ ...input, mcpServers: { every: { name: "every", command: process.execPath, args: [everything] } } });
  await claude.take(chat.id, "Hi");
  log("TOOLS", JSON.stringify(model.contentRequests().at(-1)!.tools).match(/"name":"[^"]+"/g));
  model.script("Use", [ { calls: [{ name: "mcp__every__trigger-elicitation-request", args: {} }] }, { text: "ok" }]);
  const end = claude.take(chat.id, "Use them");
  for (let i = 0; i < 2; i++) {
    const q: any = await Promise.race([claude.asked(), end]);
    if (!q.method) break;
    log("ASKED", q);
    await claude.workbench.requests.answer(q.id, { decision: "accept", content: { name: "Ada" } });
  }
  log(brief(await end));
}, 60000);

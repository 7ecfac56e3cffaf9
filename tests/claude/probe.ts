import { appendFileSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readJsonLines } from "@zundra/system/json-lines";
import { launch } from "@zundra/system/owned-process";
import { startMessagesDouble } from "../doubles/messages-api.ts";
import { claudeEnvironment, realClaude } from "../real-claude.ts";

export async function probe(name: string) {
  const out = `/tmp/claude-work/${name}.txt`;
  writeFileSync(out, "");
  const log = (...a: unknown[]) => appendFileSync(out, a.map((x) => typeof x === "string" ? x : JSON.stringify(x)).join(" ") + "\n");
  const { executable } = await realClaude();
  const model = await startMessagesDouble();
  const folder = mkdtempSync(join(tmpdir(), "probe-"));
  writeFileSync(join(folder, "a.txt"), "hello\n");
  const base = { ...claudeEnvironment(model.url), CLAUDE_CODE_SDK_READS_SESSION_STATE: "1" };
  const turn = async (session: string, prompt: unknown, { args: more = [], env = {}, onValue, endMs = 300, deny = [] }: { args?: string[]; env?: object; onValue?: (v: any, p: any, say: any) => void; endMs?: number; deny?: string[] } = {}) => {
    log("=== TURN", session, prompt as object, env);
    const t0 = Date.now();
    const args = ["--print", "--input-format", "stream-json", "--output-format", "stream-json", "--verbose", "--include-partial-messages", "--permission-prompt-tool", "stdio", "--setting-sources=", "--model", "sonnet", session, "--strict-mcp-config", ...more];
    const p = launch(executable, args, { cwd: folder, env: { ...base, ...env } });
    let err = "";
    p.stderr.on("data", (d) => { err += String(d); });
    const say = (m: object) => p.stdin.write(JSON.stringify(m) + "\n");
    say({ type: "control_request", request_id: "init", request: { subtype: "initialize", hooks: null, forwardSubagentText: true } });
    await readJsonLines(p.stdout, { maximumBytes: 2 ** 26, onOther: (l) => log("OTHER", l), onValue: (v: any) => {
      const short = JSON.stringify(v);
      log(`+${Date.now() - t0}`, short);
      if (v.type === "control_response" && v.response.request_id === "init") say({ type: "user", session_id: "", parent_tool_use_id: null, message: { role: "user", content: prompt } });
      if (v.type === "control_request" && v.request.subtype === "can_use_tool") say({ type: "control_response", response: { subtype: "success", request_id: v.request_id, response: deny.includes(v.request.tool_name) ? { behavior: "deny", message: "The user declined this tool request." } : { behavior: "allow", updatedInput: v.request.input } } });
      onValue?.(v, p, say);
      if (v.type === "result" && endMs >= 0) setTimeout(() => p.stdin.end(), endMs);
    } });
    log("END", await p.exited, `+${Date.now() - t0}`, "STDERR", err);
    await p.stop().catch((e) => log("STOP", String(e)));
  };
  return { log, model, folder, turn, executable, base };
}

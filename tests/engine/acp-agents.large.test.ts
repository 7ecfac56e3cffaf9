import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { expect, onTestFinished, test, vi } from "vitest";
import { ZundraAcpConnection } from "../../main/workbench/engine/acp/acp-connection.ts";
import { initializeRequest } from "../../main/workbench/engine/session/session-request.ts";
import { acpClaude, acpCodex, type AcpAgent, testFolder } from "../acp-agents.ts";

/** One process of the agent, and what it has said. */
async function connect({ binary, args, env }: AcpAgent, cwd: string) {
  let said = "";
  let asked = 0;
  const connection = new ZundraAcpConnection({
    binary,
    args,
    cwd,
    env,
    onNotification({ params }) {
      const update = isRecord(params) && isRecord(params.update) ? params.update : {};
      const { content, sessionUpdate } = update;
      if (sessionUpdate === "agent_message_chunk" && isRecord(content))
        said += String(content.text);
    },
    onRequest({ params }) {
      asked += 1;
      const options = (params as { options: { optionId: string; kind: string }[] }).options;
      const yes = options.find(({ kind }) => kind === "allow_once");
      return { outcome: { outcome: "selected", optionId: yes?.optionId } };
    },
  });
  onTestFinished(() => connection.stop());
  await connection.request("initialize", initializeRequest);
  return { connection, asked: () => asked, said: () => said };
}

/** Codex asks only before it leaves its sandbox. */
const outside = { sandbox_permissions: "require_escalated", justification: "To write." };

test.each([
  [
    "Codex",
    acpCodex,
    () => ({ name: "exec_command", args: { cmd: "echo new > news.txt", ...outside } }),
  ],
  [
    "Claude Code",
    acpClaude,
    (cwd: string) => ({
      name: "Write",
      args: { file_path: join(cwd, "news.txt"), content: "new\n" },
    }),
  ],
])("%s asks, is stopped, and goes on in another process", async (_name, start, write) => {
  const agent = await start();
  const cwd = testFolder();
  agent.model.script("What is new?", [{ calls: [write(cwd)] }, { text: "The file is new." }]);
  agent.model.script("Think for ever", [{ text: "Let me see", ending: "hangs" }]);
  agent.model.script("And now?", [{ text: "Still nothing." }]);

  const first = await connect(agent, cwd);
  const session = await first.connection.request("session/new", { cwd, mcpServers: [] });
  const { sessionId } = session as { sessionId: string };
  const prompt = (text: string) => ({ sessionId, prompt: [{ type: "text", text }] });
  const ask = ({ connection }: typeof first, text: string) =>
    connection.request("session/prompt", prompt(text), { timeoutMs: 0 });
  expect(await ask(first, "What is new?")).toMatchObject({ stopReason: "end_turn" });
  expect(first.asked()).toBe(1);
  expect(readFileSync(join(cwd, "news.txt"), "utf8")).toBe("new\n");
  expect(first.said()).toContain("The file is new.");

  const endless = ask(first, "Think for ever");
  await vi.waitUntil(() => first.said().includes("Let me"), { timeout: 20_000 });
  first.connection.notify("session/cancel", { sessionId });
  expect(await endless).toMatchObject({ stopReason: "cancelled" });
  await first.connection.stop();
  expect(() => process.kill(first.connection.pid ?? 0, 0)).toThrow("ESRCH");

  const second = await connect(agent, cwd);
  await second.connection.request("session/resume", { sessionId, cwd, mcpServers: [] });
  expect(await ask(second, "And now?")).toMatchObject({ stopReason: "end_turn" });
  expect(second.said()).toContain("Still nothing.");
  const lastRequest = JSON.stringify(agent.model.requests.at(-1)?.body);
  expect(lastRequest).toContain("The file is new.");
});

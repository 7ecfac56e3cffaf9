import { beforeAll, expect, test, vi } from "vitest";
import { claudeWorkbench } from "../agent-workbench.ts";
import { realClaude } from "../real-claude.ts";

beforeAll(async () => {
  await realClaude();
}, 180_000);

test("an agent can't write to another chat's by a way of the tool's own, past the user", async () => {
  const bench = await claudeWorkbench();
  const { gemini } = bench;
  const heard = () => JSON.stringify(gemini.contentRequests().map(({ contents }) => contents));
  const use = async (prompt: string, name: string, args: object) => {
    gemini.script(prompt, [{ calls: [{ name, args: { ...args } }] }, { text: "Done." }]);
    await bench.take(bench.chat().id, prompt);
  };
  const waiting = use("Wait", "Bash", { command: "sleep 6" });
  await vi.waitUntil(() => heard().includes("Wait"), { timeout: 20_000 });
  await use("Who is there?", "ListAgents", {});
  const [, other = ""] = /Peer sessions \(1\):\\+n\s*([\w-]+) /.exec(heard()) ?? [];
  expect(other).not.toBe("");
  await use("Tell them", "SendMessage", { to: other, summary: "Dive", message: "Dive!" });
  await waiting;
  expect(heard()).toContain("in that session's inbox");
  expect(heard()).not.toContain("<cross-session-message");
});

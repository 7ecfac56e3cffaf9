import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createOpenAIProviderGateway } from "@zundra/gateway/openai-gateway";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { openCodex } from "../gateways/codex-session.ts";
import { realCodex } from "../real-codex.ts";
import { openInference } from "./open-inference.ts";

beforeAll(async () => {
  await realCodex();
}, 180_000);

test("Codex works in its own loop on the user's AI plan", async () => {
  const { inference, double } = await openInference([
    {
      prompt: "Write it down",
      steps: [
        {
          thought: "With a command.",
          calls: [
            { name: "mcp_zundra_inference_exec_command", args: { cmd: "echo it > note.txt" } },
          ],
        },
        { calls: [{ name: "mcp_zundra_inference_exec_command", args: { cmd: "cat note.txt" } }] },
        { text: "It is written." },
      ],
    },
  ]);
  const gateway = createOpenAIProviderGateway({
    apiKey: () => "nobody's",
    geminiBaseUrl: () => "https://models.example",
    fetchImpl: inference.fetch,
    getCapabilities: () => ({ nativeSubscriptionReplay: true, webSearchSidecar: "off" }),
    localToken: "token",
  });
  const port = await listenOnLoopback(gateway);
  const folder = mkdtempSync(join(tmpdir(), "zundra-project-"));
  onTestFinished(async () => {
    await inference.close();
    await closeServer(gateway);
    rmSync(folder, { recursive: true, force: true });
  });
  const starts = double.record("start").length;
  const codex = await openCodex(`http://127.0.0.1:${port}`, folder);
  const [turn] = await codex("Write it down");
  expect(turn).toMatchObject({ status: "completed", error: null });
  expect(turn?.items.at(-1)).toMatchObject({ type: "agentMessage", text: "It is written." });
  expect(readFileSync(join(folder, "note.txt"), "utf8")).toBe("it\n");
  // All of it was one turn of the engine.
  expect(double.record("start").length).toBe(starts + 1);
});

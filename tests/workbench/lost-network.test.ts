import { expect, test, vi } from "vitest";
import { claudeWorkbench, codexWorkbench } from "../agent-workbench.ts";
import { engineWorkbench } from "../engine-workbench.ts";

const ownModel = { agent: "codex", model: "gpt-5.5" } as const;
const ownClaude = { model: "claude-sonnet-5-5" } as const;

test.concurrent.for([
  { agent: "Zundra", open: engineWorkbench, chat: {}, service: "gemini" },
  { agent: "Codex on Gemini", open: codexWorkbench, chat: {}, service: "gemini" },
  { agent: "Codex on its own account", open: codexWorkbench, chat: ownModel, service: "maker" },
  { agent: "Claude on Gemini", open: claudeWorkbench, chat: {}, service: "gemini" },
  { agent: "Claude on its own account", open: claudeWorkbench, chat: ownClaude, service: "maker" },
] as const)(
  "without a network $agent waits, which the chat says, and goes on or is stopped",
  async ({ open, chat, service }, context) => {
    const bench = await open(context);
    const model = bench[service]!;
    const { turns } = bench.workbench;
    const { id } = bench.chat(chat);
    model.script("Go on", [{ text: "Here I am." }]);
    const waits = () =>
      vi.waitFor(() => expect(turns.running(id)?.turn.retry).toBe("Offline"), 30_000);

    const plugIn = await model.unplug();
    const waiting = bench.take(id, "Go on");
    await waits();
    await plugIn();
    const { items, ...turn } = await waiting;
    expect(turn).toMatchObject({ status: "completed" });
    expect(items.at(-1)).toMatchObject({ text: "Here I am." });

    await model.unplug();
    const stopped = bench.take(id, "Go on");
    await waits();
    await turns.stop(id);
    expect(await stopped).toMatchObject({ status: "interrupted" });
  },
);

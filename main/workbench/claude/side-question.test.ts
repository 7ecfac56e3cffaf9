import { expect, test } from "vitest";
import type { ClaudeLauncher } from "./launcher.ts";
import { askSideQuestion } from "./side-question.ts";
import { fakeClaude } from "./testing/fake-claude.ts";

const ask = (script: string, requireSuccessfulResult: boolean) => {
  const launcher = {
    open: async () => ({ folders: { config: "/nowhere" } }),
    start: async () => fakeClaude(script),
  } as unknown as ClaudeLauncher;
  const input = { cwd: "/", model: "m", effort: "low", prompt: "{}", nativeAccount: true };
  const { signal } = new AbortController();
  const hearer = { signal, onDelta: () => undefined, onThoughtDelta: () => undefined };
  return askSideQuestion(launcher, { ...input, requireSuccessfulResult }, hearer);
};

test("half an answer counts, but not for who needs a whole one", async () => {
  const half = `result({ subtype: "error_max_turns", result: "Half" });`;
  expect(await ask(half, false)).toMatchObject({ text: "Half" });
  await expect(ask(half, true)).rejects.toThrow("could not be prepared");
  await expect(ask("", true)).rejects.toThrow("did not finish successfully");
  expect(await ask("result();", true)).toMatchObject({ text: "Done." });
});

import { expect, test } from "vitest";
import { launchCommand } from "./launch-command.ts";

test.each([
  ["codex-cli", "gemini-4-hydrogen", ["gemini-4-argon "], /::1 codex --profile gemini-4-argon$/],
  ["codex-cli", "gemini-4-hydrogen", [], /::1 codex --profile gemini-3-8-flash$/],
  ["claude-code-cli", "", [], /^claude --model gemini-3\.8-flash$/],
])("%s starts with a model that it is given: %s %j", (id, defaultModel, enabledModels, command) => {
  expect(launchCommand(id, { defaultModel, enabledModels })).toMatch(command);
});

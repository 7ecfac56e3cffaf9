import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { codexDouble } from "../../../tests/doubles/codex.ts";
import { testWorkbench } from "../../../tests/doubles/test-workbench.ts";
import type { AgentRuntime } from "../contracts/runtime-contract.ts";
import type { RuntimeDependencies } from "../provisioning/runtime-dependencies.ts";
import { Agents } from "./agents.ts";

test("a sign-in to a tool server that one Codex tool reports counts for both, and pages hear of it", async () => {
  let agents!: Agents;
  const { events, close } = testWorkbench({} as AgentRuntime, {
    engines: {
      getCoreBinary: () => codexDouble,
      dependencies: { on: () => {} } as unknown as RuntimeDependencies,
      templatePath: "",
    },
    makeAgents: (surroundings) => (agents = new Agents(surroundings)),
  });
  onTestFinished(close);
  await agents.startCodex("codex");
  const [own, other] = [agents.codexHome("codex"), agents.codexHome("zundra")];
  mkdirSync(other, { recursive: true });
  const credentials = { notes: { access_token: "token", server_name: "notes" } };
  writeFileSync(join(own, ".credentials.json"), JSON.stringify(credentials));

  const news = { method: "mcpServer/oauthLogin/completed", params: { name: "notes" } };
  const text = `${JSON.stringify(news)}\n`;
  agents.askCodex("codex", "double/print", { text }).catch(() => {});
  await vi.waitFor(() => expect(events).toContainEqual({ type: "account-updated" }));
  expect(JSON.parse(readFileSync(join(other, ".credentials.json"), "utf8"))).toEqual(credentials);
});

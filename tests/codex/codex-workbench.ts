import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { onTestFinished, vi } from "vitest";
import { Agents, type AgentParts } from "../../main/workbench/agents/agents.ts";
import { repositoryFolder } from "../../main/workbench/projects/branches.ts";
import type { RuntimeDependencies } from "../../main/workbench/provisioning/runtime-dependencies.ts";
import type { AgentRuntime } from "../../main/workbench/turns/runtime-contract.ts";
import type { WorkbenchOptions } from "../../main/workbench/workbench-options.ts";
import { type GeminiDouble, startGeminiDouble } from "../doubles/gemini-api.ts";
import { type ResponsesDouble, startResponsesDouble } from "../doubles/responses-api.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";
import { realCodex } from "../real-codex.ts";

/** The real tool's sandbox hides what lies below the system's temporary folder. */
function testFolder(name: string): string {
  const base = join(homedir(), ".cache", "zundra-codex-tests");
  mkdirSync(base, { recursive: true });
  const folder = mkdtempSync(join(base, `${name}-`));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** What the workbenches with real agents can have otherwise. */
export interface BenchOptions extends Pick<WorkbenchOptions, "toolGateway"> {
  capabilities?: Record<string, unknown>;
}

export type CodexWorkbench = Awaited<ReturnType<typeof codexWorkbench>>;

/** A Workbench in which the real Codex works, on doubles of both services that give it models. */
export async function codexWorkbench(
  parts: AgentParts = {},
  { capabilities, ...more }: BenchOptions = {},
) {
  const { executable } = await realCodex();
  const gemini: GeminiDouble = await startGeminiDouble();
  const maker: ResponsesDouble = await startResponsesDouble();
  const root = testFolder("home");
  const folder = testFolder("project");
  // Somebody has signed in to the maker's service.
  mkdirSync(join(root, "runtime/codex-native"), { recursive: true, mode: 0o700 });
  writeFileSync(join(root, "runtime/codex-native/auth.json"), '{"OPENAI_API_KEY":"key"}');

  let agents!: Agents;
  const started = testWorkbench(
    {} as AgentRuntime,
    {
      paying: {
        getKey: () => gemini.key,
        getMediaKey: () => null,
        getGeminiBaseUrl: () => gemini.url,
        getCapabilities: () => ({
          googleSearch: true,
          urlContext: false,
          imageGeneration: false,
          chartRendering: false,
          ...capabilities,
        }),
      },
      engines: {
        getCoreBinary: () => executable,
        dependencies: { on: () => {} } as unknown as RuntimeDependencies,
        templatePath: join(import.meta.dirname, "../../resources/codex-model-template.json"),
        testAddresses: { openai: maker.url },
      },
      makeAgents: (surroundings) => {
        const { extensions } = surroundings;
        return (agents = new Agents(surroundings, { extensions, repositoryFolder, ...parts }));
      },
      ...more,
    },
    root,
  );
  let current = started;
  onTestFinished(async () => {
    await current.close();
    await gemini.close();
    await maker.close();
  });

  return {
    gemini,
    maker,
    folder,
    root,
    get workbench() {
      return current.workbench;
    },
    get events() {
      return current.events;
    },
    get problems() {
      return current.problems;
    },
    get agents() {
      return agents;
    },
    /** Everything ends, and another program goes on with the same home. */
    async restart() {
      await current.workbench.ending.stop();
      current = current.restart();
    },
    chat: (options: ChatOptions = {}) =>
      current.workbench.chats.create({ scope: "folder", cwd: folder, ...options }),
    /** Sends a message; settles when the turn has ended. */
    async take(chatId: string, text: string): Promise<TurnRecord> {
      const ended = this.ending(chatId);
      await current.workbench.turns.send(chatId, { text });
      return ended;
    },
    ending: (chatId: string) =>
      new Promise<TurnRecord>((resolve) => {
        current.workbench.turns.onEnded(({ chat, turn }) => {
          if (chat.id === chatId) resolve(turn);
        });
      }),
    /** What the agent asks, as soon as it asks. */
    asked: () =>
      vi.waitUntil(() => current.workbench.requests.pending()[0], {
        timeout: 60_000,
        interval: 20,
      }),
  };
}

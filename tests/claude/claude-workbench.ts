import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { PendingRequest } from "@zundra/protocol/records/requests";
import type { TurnItem, TurnRecord } from "@zundra/protocol/records/turn";
import { onTestFinished } from "vitest";
import { Agents } from "../../main/workbench/agents/agents.ts";
import { ClaudeCode, type ClaudeParts } from "../../main/workbench/claude/claude-code.ts";
import type { RuntimeDependencies } from "../../main/workbench/provisioning/runtime-dependencies.ts";
import type {
  AgentRuntime,
  RuntimeTurnInput,
} from "../../main/workbench/turns/runtime-contract.ts";
import type { BenchOptions } from "../codex/codex-workbench.ts";
import { startGeminiDouble } from "../doubles/gemini-api.ts";
import { startMessagesDouble } from "../doubles/messages-api.ts";
import { testWorkbench } from "../doubles/test-workbench.ts";
import { realClaude } from "../real-claude.ts";

function testFolder(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), `zundra-claude-${name}-`));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export interface ClaudeWorkbenchOptions {
  parts?: ClaudeParts;
  /** What each turn has besides, such as skills. */
  turns?: Partial<RuntimeTurnInput>;
  options?: BenchOptions;
}

export type ClaudeWorkbench = Awaited<ReturnType<typeof claudeWorkbench>>;

/** A Workbench in which the real Claude Code works, on doubles of both services that give it models. */
export async function claudeWorkbench({
  parts,
  turns,
  options: { capabilities, ...more } = {},
}: ClaudeWorkbenchOptions = {}) {
  const { executable } = await realClaude();
  const gemini = await startGeminiDouble();
  const maker = await startMessagesDouble();
  const root = testFolder("home");
  const folder = testFolder("project");
  const home = join(root, "runtime/claude/engines/2.1.316");
  const config = join(home, "native/config");
  // Somebody has signed in to the maker's service.
  mkdirSync(config, { recursive: true, mode: 0o700 });
  writeFileSync(
    join(home, ".zundra-runtime.json"),
    JSON.stringify({ format: 1, engineVersion: "2.1.316" }),
  );
  writeFileSync(join(config, "settings.json"), JSON.stringify({ apiKeyHelper: "echo key" }));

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
        getCoreBinary: () => "",
        dependencies: {
          on: () => {},
          bundledClaude: () => undefined,
          cachedClaude: () => executable,
        } as unknown as RuntimeDependencies,
        templatePath: "",
        // Tests may run as root, where the tool otherwise refuses to work without questions.
        engineEnv: async () => ({ IS_SANDBOX: "1" }),
        testAddresses: { anthropic: maker.url },
      },
      makeAgents: (surroundings) => {
        const claude = new ClaudeCode(surroundings, { local: () => [], ...parts });
        for (const model of ["gemini-4-neon", "claude-sonnet-5-5"]) {
          const runtime = claude.runtimeFor({ agent: "claude", model });
          const send = runtime.send.bind(runtime);
          runtime.send = (input) => send({ ...input, ...turns });
        }
        return new Agents(surroundings, { claude });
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
    home,
    get workbench() {
      return current.workbench;
    },
    get events() {
      return current.events;
    },
    get problems() {
      return current.problems;
    },
    /** Everything ends, and another program goes on with the same home. */
    async restart() {
      await current.workbench.ending.stop();
      current = current.restart();
    },
    chat: (options: ChatOptions = {}) =>
      current.workbench.chats.create({ agent: "claude", scope: "folder", cwd: folder, ...options }),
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
    /** The next thing that the agent asks. */
    asked: () =>
      new Promise<PendingRequest>((resolve) => {
        const [open] = current.workbench.requests.pending();
        if (open) {
          resolve(open);
          return;
        }
        const listen = (event: { type: string; request?: PendingRequest }) => {
          if (event.type !== "request" || !event.request) return;
          current.workbench.off("event", listen);
          resolve(event.request);
        };
        current.workbench.on("event", listen);
      }),
  };
}

export const ofType = (turn: TurnRecord, type: string): TurnItem[] =>
  turn.items.filter((item) => item.type === type);

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { ChatOptions } from "@zundra/protocol/records/chat-input";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { onTestFinished as atEndOfTest, type TestContext, vi } from "vitest";
import { Agents } from "../main/workbench/agents/agents.ts";
import { ClaudeCode } from "../main/workbench/claude/claude-code.ts";
import { ClaudeEngineHome } from "../main/workbench/claude/engine-home.ts";
import { noCodexHomes } from "../main/workbench/extensions/extensions.ts";
import {
  createDeviceRuntime,
  type DeviceRuntimeOptions,
} from "../main/workbench/device-runtime.ts";
import { repositoryFolder } from "../main/workbench/projects/branches.ts";
import { pinnedPackage } from "../main/workbench/provisioning/npm-registry.ts";
import type { RuntimeDependencies } from "../main/workbench/provisioning/runtime-dependencies.ts";
import type { AgentRuntime } from "../main/workbench/contracts/runtime-contract.ts";
import type { AgentSurroundings, WorkbenchOptions } from "../main/workbench/workbench-options.ts";
import { startGeminiDouble } from "./doubles/gemini-api.ts";
import type { LoopbackService } from "./doubles/loopback-service.ts";
import { startMessagesDouble } from "./doubles/messages-api.ts";
import { startResponsesDouble } from "./doubles/responses-api.ts";
import { testWorkbench } from "./doubles/test-workbench.ts";
import { realClaude } from "./real-claude.ts";
import { realCodex } from "./real-codex.ts";

/** Tests that run side by side give their own `onTestFinished`. */
export interface BenchOptions
  extends
    Pick<WorkbenchOptions, "toolGateway" | "browser" | "googleWorkspace">,
    Partial<Pick<TestContext, "onTestFinished">> {
  capabilities?: Record<string, unknown>;
}

/** What an agent needs, and what is its own. */
interface AgentSetup<Maker> extends Pick<WorkbenchOptions, "ownEngine" | "googleAccount"> {
  /** Stands in for the service of the agent's maker, where chats can work on that. */
  maker: Maker;
  engines: Partial<WorkbenchOptions["engines"]>;
  makeAgents: (surroundings: AgentSurroundings) => Agents;
  /** Where the agent keeps its sessions, for each service that gives it models. */
  sessions: { gemini: string; maker: string };
  /** What chats begin with. */
  chat?: ChatOptions;
}

async function setUpCodex(root: string) {
  const { executable } = await realCodex();
  const maker = await startResponsesDouble();
  const { codexHome } = noCodexHomes(root);
  // Somebody has signed in to the maker's service.
  mkdirSync(codexHome("codex"), { recursive: true, mode: 0o700 });
  writeFileSync(join(codexHome("codex"), "auth.json"), '{"OPENAI_API_KEY":"key"}');
  return {
    maker,
    engines: {
      getCoreBinary: () => executable,
      dependencies: { on: () => {} } as unknown as RuntimeDependencies,
      templatePath: join(import.meta.dirname, "../resources/codex-model-template.json"),
      // Its commands run in login shells, which would read the tester's own profile.
      engineEnv: async () => ({ HOME: root }),
      testAddresses: { openai: maker.url },
    },
    makeAgents: (surroundings: AgentSurroundings) =>
      new Agents(surroundings, { extensions: surroundings.extensions, repositoryFolder }),
    sessions: {
      gemini: join(codexHome("zundra"), "sessions"),
      maker: join(codexHome("codex"), "sessions"),
    },
  } satisfies AgentSetup<LoopbackService>;
}

async function setUpClaude(root: string) {
  const { executable } = await realClaude();
  const maker = await startMessagesDouble();
  const { version } = pinnedPackage("claude");
  const home = new ClaudeEngineHome(join(root, "runtime/claude"), version);
  const { config } = home.open(true);
  // Somebody has signed in to the maker's service.
  writeFileSync(join(config, "settings.json"), JSON.stringify({ apiKeyHelper: "echo key" }));
  return {
    maker,
    engines: {
      dependencies: {
        on: () => {},
        bundledClaude: () => undefined,
        cachedClaude: () => executable,
      } as unknown as RuntimeDependencies,
      // Tests may run as root, where the tool otherwise refuses to work without questions.
      engineEnv: async () => ({ IS_SANDBOX: "1" }),
      testAddresses: { anthropic: maker.url },
    },
    makeAgents: (surroundings: AgentSurroundings) =>
      new Agents(surroundings, { claude: new ClaudeCode(surroundings, { local: () => [] }) }),
    sessions: {
      gemini: join(home.path, "config/projects"),
      maker: join(config, "projects"),
    },
    chat: { agent: "claude" },
  } satisfies AgentSetup<LoopbackService>;
}

/** A Workbench in which the real Codex works, on doubles of both services that give it models. */
export const codexWorkbench = (options?: BenchOptions) => openWorkbench(options, setUpCodex);

/** The same with the real Claude Code. */
export const claudeWorkbench = (options?: BenchOptions) => openWorkbench(options, setUpClaude);

/** The same with both. Chats begin with Codex on Gemini. */
export const allAgentsWorkbench = (options?: BenchOptions) =>
  openWorkbench(options, async (root) => {
    const codex = await setUpCodex(root);
    const claude = await setUpClaude(root);
    return {
      ...codex,
      maker: {
        codex: codex.maker,
        claude: claude.maker,
        close: () => Promise.all([codex.maker.close(), claude.maker.close()]),
      },
      engines: {
        ...codex.engines,
        ...claude.engines,
        engineEnv: async () => ({ HOME: root, IS_SANDBOX: "1" }),
        testAddresses: { openai: codex.maker.url, anthropic: claude.maker.url },
      },
      makeAgents: (surroundings) =>
        new Agents(surroundings, {
          extensions: surroundings.extensions,
          repositoryFolder,
          claude: new ClaudeCode(surroundings, { local: () => [] }),
        }),
    };
  });

export type AgentWorkbench = Awaited<ReturnType<typeof codexWorkbench | typeof claudeWorkbench>>;

export async function openWorkbench<
  Maker extends Pick<LoopbackService, "close"> | { close: () => Promise<unknown> } | undefined,
>(options: BenchOptions = {}, setUp: (root: string) => Promise<AgentSetup<Maker>>) {
  const { capabilities, toolGateway, browser, googleWorkspace } = options;
  const { onTestFinished = atEndOfTest } = options;
  const folders = ["home", "project"].map(testFolder);
  const [root = "", folder = ""] = folders;
  const gemini = await startGeminiDouble();
  const setup = await setUp(root);
  const { maker, engines, ownEngine, googleAccount, makeAgents, sessions, chat } = setup;
  let current = testWorkbench(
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
        dependencies: {} as unknown as RuntimeDependencies,
        templatePath: "",
        ...engines,
      },
      ownEngine,
      googleAccount,
      makeAgents,
      toolGateway,
      browser,
      googleWorkspace,
    },
    root,
  );
  onTestFinished(async () => {
    await current.close();
    await gemini.close();
    await maker?.close();
    for (const made of folders) rmSync(made, { recursive: true, force: true });
  });

  return {
    gemini,
    maker,
    /** Where chats work. */
    folder,
    /** Where the Workbench keeps everything. */
    root,
    sessions,
    get workbench() {
      return current.workbench;
    },
    get events() {
      return current.events;
    },
    get problems() {
      return current.problems;
    },
    /** For a chat that belongs to the cloud. */
    createDeviceRuntime: (runtime: DeviceRuntimeOptions) =>
      createDeviceRuntime({ ...current, makeAgents }, runtime),
    /** Everything ends, and another program goes on with the same home. */
    async restart() {
      await current.workbench.ending.stop();
      current = current.restart();
    },
    chat: (options: ChatOptions = {}) =>
      current.workbench.chats.create({ scope: "folder", cwd: folder, ...chat, ...options }),
    /** Sends a message; settles when the turn has ended. */
    async take(chatId: string, text: string): Promise<TurnRecord> {
      const ended = this.ending(chatId);
      await current.workbench.turns.send(chatId, { text });
      return ended;
    },
    ending: (chatId: string) =>
      new Promise<TurnRecord>((resolve) => {
        current.workbench.turns.onEnded(({ chat: { id }, turn }) => {
          if (id === chatId) resolve(turn);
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

/** Codex's sandbox hides what lies below the system's temporary folder. */
function testFolder(name: string): string {
  const base = join(homedir(), ".cache", "zundra-agent-tests");
  mkdirSync(base, { recursive: true });
  return mkdtempSync(join(base, `${name}-`));
}

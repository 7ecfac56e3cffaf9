import { tmpdir } from "node:os";
import { join } from "node:path";
import type { GatewayCapabilities } from "@zundra/gateway/gateway-options";
import { getActiveGeminiModels } from "@zundra/gateway/model-choice";
import { createOpenAIProviderGateway } from "@zundra/gateway/openai-gateway";
import { t } from "@zundra/localization/strings";
import type { AgentModel, AgentStatus } from "@zundra/protocol/records/agents";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import type { AccountModels } from "../chats/selection-rules.ts";
import type { Eraser } from "../chats/chat-remains.ts";
import type { ClaudeAgent, ClaudeInstallation } from "../claude/claude-agent.ts";
import { eraseSessions } from "../claude/session-remains.ts";
import { CodexAccount } from "../codex/account.ts";
import { CodexRuntime } from "../codex/codex-runtime.ts";
import type { CodexTools } from "../contracts/codex-tools.ts";
import { CodexEngine, type CodexExtensions, type CodexGateway } from "../codex/engine.ts";
import { IdleEngine } from "../codex/idle-engine.ts";
import { tidyAfterSandbox } from "../codex/sandbox-leftovers.ts";
import { eraseThreads, overwriteErased } from "../codex/thread-remains.ts";
import {
  type AgentChoice,
  codexLineOf,
  type CodexLine,
  isZundraChat,
} from "../contracts/chat-routing.ts";
import type { AgentRuntime } from "../contracts/runtime-contract.ts";
import type { EngineRuntime } from "../engine/engine-runtime.ts";
import { findThroughNpm } from "../provisioning/npm-at-work.ts";
import type { AgentRoom } from "../turns/turn-neighbours.ts";
import type { AgentSurroundings } from "../workbench-options.ts";
import { AgentPreparation } from "./agent-preparation.ts";
import { agentStatus } from "./agent-status.ts";
import { inspectOwnEngine, makeEngineRuntime } from "./own-engine.ts";
import { PublicAgents } from "./public-agents.ts";

/** What other rooms give to the agents. What is missing isn't there yet. */
export interface AgentParts {
  claude?: ClaudeAgent | undefined;
  /** In place of the program's own tools. */
  tools?: CodexTools | undefined;
  extensions?: CodexExtensions | undefined;
  /** Where a worktree's repository lies. */
  repositoryFolder?: ((cwd: string) => Promise<string | undefined>) | undefined;
  /** Hears of the searches that Codex makes on Gemini. */
  onWebSearch?: ((entry: WebSearchEntry) => void) | undefined;
}

/** One of the two Codex tools, and what it does for chats. */
interface Codex {
  engine: CodexEngine;
  runtime: CodexRuntime;
  idle: IdleEngine;
}

/** Knows who works on which chat, and how every agent is made ready, signed in and ended. */
export class Agents implements AgentRoom {
  readonly models: AccountModels;
  readonly codexHomes = this;
  readonly preparation: AgentPreparation;
  /** What other devices hear of them. */
  readonly publicAgents = new PublicAgents({
    status: () => this.status(),
    models: (agent) => this.modelsOf(agent),
    subscriptionModels: async () => (await this.#around.subscription?.modelsForOthers()) ?? [],
  });
  readonly #around: AgentSurroundings;
  readonly #parts: AgentParts;
  readonly #codex: Readonly<Record<CodexLine, Codex>>;
  readonly #account: CodexAccount;
  /** Missing where this system has no engine. */
  readonly #engine: EngineRuntime | undefined;

  constructor(surroundings: AgentSurroundings, parts: AgentParts = {}) {
    this.#around = surroundings;
    this.#parts = parts;
    this.#codex = { zundra: this.#makeCodex("zundra"), codex: this.#makeCodex("codex") };
    this.#account = new CodexAccount({
      engine: this.#codex.codex.engine,
      onChange: (loginResult) => this.#tellAccount("codex", loginResult),
    });
    this.models = {
      claude: () => parts.claude?.knownModels() ?? [],
      codex: (refresh) => this.#account.models(refresh),
    };
    const { options, emit } = surroundings;
    const { engines, ownEngine } = options;
    this.#engine = makeEngineRuntime(surroundings);
    this.preparation = new AgentPreparation({ ...engines, ownEngine, claude: parts.claude, emit });
    // That of a chat of the cloud ends long before the program does, and its windows hear of it anyway.
    if (!options.cloud) this.preparation.follow();
    // A program that was killed could not do it any more.
    const latest = surroundings.store.summaries(true).slice(0, 20);
    const folders = latest.flatMap(({ cwd, additionalDirectories = [] }) => [
      ...(cwd ? [cwd] : []),
      ...additionalDirectories,
    ]);
    void tidyAfterSandbox(() => [...new Set(folders), tmpdir()]);
  }

  runtimeFor = (choice: AgentChoice): AgentRuntime => {
    const { claude } = this.#parts;
    if (this.#engine && isZundraChat(choice, true)) return this.#engine;
    if (choice.agent !== "claude") return this.#codex[codexLineOf(choice) ?? "zundra"].runtime;
    if (!claude) throw new Error("Claude Code runtime is not running.");
    return claude.runtimeFor(choice);
  };

  /** `wasUpdated`: the program has replaced the user's copy. */
  inspectClaude = (wasUpdated = false): Promise<ClaudeInstallation> | undefined => {
    const { claude } = this.#parts;
    return wasUpdated ? claude?.inspectUpdated() : claude?.inspect();
  };

  /** Settles when nobody replaces the tool that works on such chats. `onWait` hears that somebody does. */
  whileUpdated = async (choice: AgentChoice, onWait: () => void): Promise<void> => {
    if (this.#engine && isZundraChat(choice, true)) return;
    const { core, replacements } = this.#around.options.engines;
    const { claude } = this.#parts;
    const tool = choice.agent === "claude" ? "claude" : "codex";
    const ended = replacements?.ended(tool);
    if (ended) onWait();
    await ended;
    if (tool === "claude" && claude) {
      const find = async () => (await claude.inspect()).allowed;
      await findThroughNpm("@anthropic-ai/claude-code", find, onWait);
    } else if (core) {
      const find = async () => (await core.inspectInstalled()).phase === "ready";
      await findThroughNpm("@openai/codex", find, onWait);
    }
  };

  forgetLoaded = (chatId?: string): void => {
    for (const { runtime } of Object.values(this.#codex)) runtime.forgetLoaded(chatId);
  };

  forget: Eraser = async (gone) => {
    const { root } = this.#around.options;
    const runtimes = [this.#engine, ...Object.values(this.#codex).map(({ runtime }) => runtime)];
    for (const chat of gone) for (const runtime of runtimes) await runtime?.forget(chat);
    const sessions = gone.flatMap((chat) => chat.sessions);
    if (sessions.length === 0) return true;
    await eraseThreads(root, sessions);
    await eraseSessions(join(root, "runtime", "claude"), sessions);
    if (Object.values(this.#codex).some(({ runtime }) => runtime.isBusy)) return false;
    await overwriteErased(root);
    return true;
  };

  /** The models that pages offer for an agent. */
  async modelsOf(agent: ChatAgent, refresh = false): Promise<readonly AgentModel[]> {
    if (agent === "claude") return (await this.#parts.claude?.models(refresh)) ?? [];
    if (agent === "codex") return this.#account.models(refresh);
    return getActiveGeminiModels().map(({ id, displayName, defaultThinking, thinkingLevels }) => ({
      id,
      displayName,
      defaultReasoningEffort: defaultThinking,
      supportedReasoningEfforts: thinkingLevels.map((reasoningEffort) => ({ reasoningEffort })),
    }));
  }

  async status(): Promise<AgentStatus[]> {
    const { claude } = this.#parts;
    const { engines, paying, ownEngine } = this.#around.options;
    const [ownEngineStatus, isCodexSignedIn, claudeInstallation, claudeAccount] = await Promise.all(
      [
        ownEngine?.isSupported ? inspectOwnEngine(ownEngine, engines.dependencies) : undefined,
        this.#account.status(),
        claude?.inspect(),
        claude?.accountStatus(),
      ],
    );
    return agentStatus({
      engines,
      billing: paying.getApiBillingSource?.() ?? "google-api",
      isCodexSignedIn,
      subscription: this.#around.subscription,
      ownEngine: ownEngineStatus,
      ...(claudeInstallation && { claude: { ...claudeInstallation, ...claudeAccount } }),
    });
  }

  /** Begins a sign-in to an account of the user's; gives the address at which it goes on. */
  async connectAccount(agent: "codex" | "claude"): Promise<{ authUrl: string }> {
    if (agent === "codex") return this.#account.connect();
    const { claude } = this.#parts;
    if (!claude) throw new Error("Claude account runtime is unavailable.");
    return claude.connectAccount((succeeded) =>
      this.#tellAccount("claude", succeeded ? "succeeded" : "failed"),
    );
  }

  async cancelAccountConnection(agent: "codex" | "claude"): Promise<void> {
    if (agent === "codex") await this.#account.cancelConnection();
    else await this.#parts.claude?.cancelLogin();
  }

  /** Whether the user's Codex account is there, as far as that is known without asking. */
  get isCodexSignedIn(): boolean {
    return this.#account.isSignedIn;
  }

  /** Processes that `restCodex` would end. */
  get restingCodex(): readonly number[] {
    return Object.values(this.#codex).flatMap(({ engine }) => engine.restingProcess ?? []);
  }

  /**
   * Ends the Codex processes that have nothing to do, as before an update or to save memory; the next message starts
   * them again. Tells whether none runs any more.
   */
  restCodex = async (): Promise<boolean> => {
    const { zundra, codex } = this.#codex;
    const haveEnded = await Promise.all([zundra.runtime.rest(), codex.runtime.rest()]);
    return haveEnded.every(Boolean);
  };

  /** Somebody has begun to write: a Codex that rested since its last turn starts again. */
  wakeCodex(): void {
    for (const { idle } of Object.values(this.#codex)) void idle.wake();
  }

  codexHome = (line: CodexLine): string => this.#codex[line].engine.home;

  startCodex = (line: CodexLine): Promise<void> => this.#codex[line].engine.start();

  /** Asks a running tool; fails when it doesn't run. */
  askCodex = (
    line: CodexLine,
    method: string,
    params?: Record<string, unknown>,
    timeoutMs?: number,
  ): Promise<unknown> => this.#codex[line].engine.request(method, params, timeoutMs);

  /** Tells the tool of tool servers that have changed. */
  writeCodexConfig = (line: CodexLine): void => this.#codex[line].engine.writeConfig();

  async stopInference(): Promise<void> {
    this.#codex.zundra.idle.stop();
    await allEnded([
      this.#engine?.stopInference(),
      this.#codex.zundra.runtime.stop(),
      this.#parts.claude?.stopInference(),
    ]);
  }

  async stop(): Promise<void> {
    const { zundra, codex } = this.#codex;
    for (const { idle } of [zundra, codex]) idle.stop();
    await allEnded([
      this.#engine?.stop(),
      zundra.runtime.stop(),
      codex.runtime.stop(),
      this.#parts.claude?.stop(),
    ]);
  }

  #makeCodex(line: CodexLine): Codex {
    const { options, emit } = this.#around;
    const { engines, root } = options;
    const { tools = this.#around.tools.forCodex, extensions, repositoryFolder } = this.#parts;
    const engine: CodexEngine = new CodexEngine({
      line,
      root,
      findBinary: () => this.#findCodex(),
      isBusy: () => runtime.isBusy,
      onUse: () => idle.used(),
      // Each chat of the cloud has a home of its own, and a copy takes 400 MB.
      copy: options.cloud ? "while it runs" : "kept",
      gateway: line === "zundra" ? this.#gateway() : undefined,
      makerUrl: line === "codex" ? engines.testAddresses?.openai : undefined,
      environment: engines.engineEnv,
      extensions,
    });
    const runtime: CodexRuntime = new CodexRuntime({ engine, tools, repositoryFolder });
    const idle = new IdleEngine({ engine, runtime });
    const tell = (message: string) => emit({ type: "engine-stopped", message });
    engine.rpc.on("cleanup-error", () => tell(t("error.engineCleanup")));
    engine.rpc.on("message", ({ method }) => {
      if (method !== "mcpServer/oauthLogin/completed") return;
      this.#around.extensions.signInEnded();
      emit({ type: "account-updated" });
    });
    if (line === "zundra") engine.rpc.on("stopped", () => tell(t("error.engineStopped")));
    return { engine, runtime, idle };
  }

  /** What others have put in the place of the tool, since it was last looked at, is judged first. */
  async #findCodex(): Promise<string> {
    const { core, getCoreBinary, replacements } = this.#around.options.engines;
    await replacements?.ended("codex");
    await core?.inspectInstalled();
    return getCoreBinary();
  }

  #gateway(): CodexGateway {
    const { options, gate } = this.#around;
    const { getKey, refreshKey, getGeminiBaseUrl, getGeminiFetch } = options.paying;
    return {
      gate,
      templatePath: options.engines.templatePath,
      create: (localToken) =>
        createOpenAIProviderGateway({
          apiKey: () => getKey() ?? "",
          refreshKey,
          geminiBaseUrl: getGeminiBaseUrl,
          fetchImpl: (...request) => (getGeminiFetch?.() ?? fetch)(...request),
          localToken,
          getCapabilities: (threadId) => this.#capabilities(threadId),
        }),
    };
  }

  #capabilities(threadId: string | undefined): GatewayCapabilities {
    const { options, store } = this.#around;
    const chat = threadId === undefined ? undefined : store.byThread(threadId);
    return {
      ...options.paying.getCapabilities(),
      automaticThinking:
        chat?.effort === "auto" && codexLineOf(chat, Boolean(this.#engine)) === "zundra",
      artifactDirectory: join(options.root, "artifacts"),
      onWebSearch: this.#parts.onWebSearch ?? this.#around.tools.hearCoreSearch,
      onNetwork: (isThere) => this.#codex.zundra.runtime.hearNetwork(threadId ?? "", isThere),
    };
  }

  #tellAccount(agent: "codex" | "claude", loginResult?: "succeeded" | "failed"): void {
    this.#around.emit({ type: "account-updated", ...(loginResult && { agent, loginResult }) });
  }
}

/** Waits for all, and then fails as the first that did. */
async function allEnded(ends: (Promise<void> | undefined)[]): Promise<void> {
  const results = await Promise.allSettled(ends.flatMap((end) => end ?? []));
  const failed = results.find((result) => result.status === "rejected");
  if (failed) throw failed.reason as Error;
}

import { join } from "node:path";
import type { GatewayCapabilities } from "@zundra/gateway/gateway-options";
import { createClaudeGateway } from "@zundra/gateway/claude-gateway";
import type { AgentModel } from "@zundra/protocol/records/agents";
import { settings } from "@zundra/protocol/settings";
import type { WebSearchEntry } from "@zundra/protocol/records/web-search";
import { type AgentChoice, isNativeClaude } from "../contracts/chat-routing.ts";
import type { AgentRuntime } from "../contracts/runtime-contract.ts";
import type { AgentSurroundings } from "../workbench-options.ts";
import { ClaudeOwnAccount } from "./account.ts";
import type { ClaudeAccount, ClaudeAgent, ClaudeInstallation } from "./claude-agent.ts";
import { ClaudeRuntime } from "./claude-runtime.ts";
import type { PeerBoundary } from "./claude-turn.ts";
import { ClaudeGateway } from "./gateway.ts";
import { ClaudeInstallations } from "./installation.ts";
import { ClaudeLauncher } from "./launcher.ts";

/** What other rooms give to Claude Code. What is missing isn't there yet. */
export interface ClaudeParts {
  /** Hears of the searches that it makes on Gemini, by the turn's `searchOwner`. */
  onWebSearch?: ((owner: string, entry: WebSearchEntry) => void) | undefined;
  peerBoundary?: PeerBoundary | undefined;
  /** What the agent must know to work together with other chats. */
  instructions?: string | undefined;
  /** The user's own copies of the tool, where tests have others. */
  local?: (() => readonly string[]) | undefined;
}

/** Claude Code in both of its roles: on Gemini, and on the user's own account. */
export class ClaudeCode implements ClaudeAgent {
  readonly #installations: ClaudeInstallations;
  readonly #gateway: ClaudeGateway;
  readonly #account: ClaudeOwnAccount;
  readonly #onGemini: ClaudeRuntime;
  readonly #onAccount: ClaudeRuntime;

  constructor({ options, gate, tools, emit }: AgentSurroundings, parts: ClaudeParts = {}) {
    const { root, engines, paying } = options;
    const { dependencies, engineEnv: network, testAddresses } = engines;
    const { peerBoundary, instructions = tools.forCodex.instructions, local } = parts;
    const { onWebSearch = tools.hearClaudeSearch } = parts;
    const installations = (this.#installations = new ClaudeInstallations({
      runtime: join(root, "runtime", "claude"),
      included: () => dependencies.bundledClaude(),
      managed: () => dependencies.cachedClaude(),
      onChange: () => emit({ type: "agents-updated" }),
      downloadBytes: () => dependencies.downloadBytes("claude"),
      official: settings.agents.claudeExecutables[`${process.platform}-${process.arch}`],
      ...(local && { local }),
    }));
    const capabilities = (owner?: string): GatewayCapabilities => ({
      ...paying.getCapabilities(),
      artifactDirectory: join(root, "artifacts"),
      ...(owner !== undefined && {
        onWebSearch: (entry) => onWebSearch(owner, entry),
        onNetwork: (isThere) => this.#onGemini.hearNetwork(owner, isThere),
      }),
    });
    const gateway = (this.#gateway = new ClaudeGateway({
      gate,
      create: (localToken) =>
        createClaudeGateway({
          apiKey: () => paying.getKey() ?? "",
          refreshKey: paying.refreshKey,
          geminiBaseUrl: paying.getGeminiBaseUrl,
          fetchImpl: (...request) => (paying.getGeminiFetch?.() ?? fetch)(...request),
          localToken,
          getCapabilities: capabilities,
        }),
    }));
    const makerUrl = testAddresses?.anthropic;
    const whileUpdated = () => engines.replacements?.ended("claude");
    const native = new ClaudeLauncher({
      installations,
      isNative: true,
      service: () => Promise.resolve(makerUrl === undefined ? undefined : { address: makerUrl }),
      network,
      whileUpdated,
    });
    const account = (this.#account = new ClaudeOwnAccount(native, options.clock));
    const payer = async () => {
      const { signedIn, authMethod = "" } = await account.status();
      if (!signedIn) return undefined;
      return authMethod.includes("api") ? ("anthropic-api" as const) : ("claude-account" as const);
    };
    this.#onAccount = new ClaudeRuntime({
      launcher: native,
      prepare: async () => ({ nativeBilling: (await payer()) ?? "claude-account" }),
      payer,
      onSignedOut: () => account.forget(),
      peerBoundary,
      instructions,
    });
    this.#onGemini = new ClaudeRuntime({
      launcher: new ClaudeLauncher({
        installations,
        isNative: false,
        service: async () => ({ address: await gateway.start(), token: gateway.token }),
        network,
        whileUpdated,
      }),
      prepare: async () => {
        await gateway.start();
        return {};
      },
      peerBoundary,
      instructions,
    });
  }

  runtimeFor = (choice: AgentChoice): AgentRuntime =>
    isNativeClaude(choice) ? this.#onAccount : this.#onGemini;

  inspect = (): Promise<ClaudeInstallation> => this.#installations.inspect();

  inspectUpdated = (): Promise<ClaudeInstallation> => this.#installations.inspectUpdated();

  accountStatus = (): Promise<ClaudeAccount> => this.#account.status();

  knownModels = (): readonly AgentModel[] => this.#account.knownModels;

  models = (refresh?: boolean): Promise<readonly AgentModel[]> => this.#account.models(refresh);

  connectAccount = (onEnd: (succeeded: boolean) => void): Promise<{ authUrl: string }> =>
    this.#account.connect(onEnd);

  cancelLogin = (): Promise<void> => this.#account.cancelConnection();

  stopInference = async (): Promise<void> => {
    await this.#onGemini.stop();
    await this.#gateway.stop();
  };

  stop = async (): Promise<void> => {
    await Promise.all([this.#onAccount.stop(), this.#account.stop(), this.stopInference()]);
  };
}

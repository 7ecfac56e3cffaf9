import type { Environment } from "../../network/child-network-env.ts";
import type { ClaudeStart } from "./claude-process.ts";
import type { ClaudeFolders } from "./engine-home.ts";
import { claudeEnvironment, type ModelService } from "./environment.ts";
import type { ClaudeInstallations, ClaudeTool } from "./installation.ts";

export interface ClaudeLauncherOptions {
  installations: ClaudeInstallations;
  /** On the user's own account with the maker, not on Gemini. */
  isNative: boolean;
  /** Who answers for models; nobody but the maker where it gives none. */
  service: () => Promise<ModelService | undefined>;
  /** Settles when the program has updated the tool; nothing while it doesn't. */
  whileUpdated?: () => Promise<void> | undefined;
  /** Variables through which the tool reaches the network. */
  network?: (() => Promise<Environment>) | undefined;
}

export interface OpenClaude {
  tool: ClaudeTool;
  folders: ClaudeFolders;
}

/** Starts Claude Code in the home that belongs to one kind of account, whatever it is started for. */
export class ClaudeLauncher {
  readonly isNative: boolean;
  readonly #options: ClaudeLauncherOptions;

  constructor(options: ClaudeLauncherOptions) {
    this.#options = options;
    this.isNative = options.isNative;
  }

  /** Makes the home. Fails with a sentence when there is no tool to work with. */
  async open(): Promise<OpenClaude> {
    await this.#options.whileUpdated?.();
    const tool = await this.#options.installations.require();
    return { tool, folders: tool.home.open(this.isNative) };
  }

  async start(
    { tool, folders }: OpenClaude,
    args: readonly string[],
    cwd: string,
    variables: Environment = {},
  ): Promise<ClaudeStart> {
    const { installations, network, service } = this.#options;
    const env = await claudeEnvironment({
      tool,
      folders,
      network: await network?.(),
      service: await service(),
    });
    installations.checkUnchanged(tool);
    return { path: tool.path, args, cwd, env: { ...env, ...variables } };
  }
}

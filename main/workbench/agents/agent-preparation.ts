import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { CancelledError, isCancellation, withLimits } from "@zundra/system/limits";
import type { ClaudeAgent } from "../claude/claude-agent.ts";
import type { EngineHost } from "../engine/host.ts";
import type { RuntimePreparationProgress } from "../provisioning/preparation-progress.ts";
import type { EngineOptions } from "../workbench-options.ts";

export interface AgentPreparationOptions extends Pick<EngineOptions, "core" | "dependencies"> {
  claude?: ClaudeAgent | undefined;
  ownEngine?: EngineHost | undefined;
  emit: (event: WorkbenchEvent) => void;
}

export interface PreparedAgent {
  ready: true;
  version: string | null;
}

/**
 * Fetches what an agent needs to work. Where the program's own engine has no build, "zundra" works on the Codex
 * tool, and all that is told of the one is told of the other.
 */
export class AgentPreparation {
  readonly #options: AgentPreparationOptions;
  /** How many wait for the Codex tool. */
  #waiting = 0;

  constructor(options: AgentPreparationOptions) {
    this.#options = options;
  }

  /** Tells of all preparations, whoever has asked for them, as long as the program runs. */
  follow(): void {
    const { dependencies, core, ownEngine, emit } = this.#options;
    const tell = (progress: RuntimePreparationProgress) => {
      emit({ type: "runtime-preparation", ...progress });
      if (progress.agent !== "codex" || ownEngine?.isSupported) return;
      emit({ type: "runtime-preparation", ...progress, agent: "zundra" });
    };
    // A fetched Codex tool is tried before anybody can work with it, which takes seconds.
    let isTried = false;
    dependencies.on("progress", (progress) => {
      isTried = core !== undefined && progress.agent === "codex" && progress.phase === "ready";
      tell(isTried ? { ...progress, phase: "preparing" } : progress);
    });
    let last = core?.snapshot;
    core?.on("changed", (snapshot) => {
      const { phase, installedSource } = snapshot;
      if (phase === last?.phase && installedSource === last.installedSource) return;
      last = snapshot;
      emit({ type: "agents-updated" });
      if (!isTried || (phase !== "ready" && phase !== "failed")) return;
      isTried = false;
      tell({ agent: "codex", phase });
    });
  }

  /** Settles when the agent can work. Ends with the signal, if nobody else waits for the same. */
  prepare(agent: ChatAgent, signal: AbortSignal): Promise<PreparedAgent> {
    signal.throwIfAborted();
    if (agent === "claude") return this.#prepareClaude(signal);
    const { ownEngine } = this.#options;
    if (ownEngine?.isSupported && isZundraAgent(agent)) return this.#prepareOwn(ownEngine, signal);
    return this.#prepareCodex(signal);
  }

  /** Ends it for all who wait. */
  async cancel(agent: ChatAgent): Promise<void> {
    const { core, dependencies, ownEngine } = this.#options;
    if (agent === "claude") await dependencies.cancel("claude");
    else if (ownEngine?.isSupported && isZundraAgent(agent))
      await dependencies.cancel("zundra-acp");
    else await core?.cancelPreparation();
  }

  async #prepareClaude(signal: AbortSignal): Promise<PreparedAgent> {
    const { claude } = this.#options;
    if (!claude) throw new Error("Claude Code runtime is not running.");
    let found = await claude.inspect();
    signal.throwIfAborted();
    // What the user has installed is never replaced.
    if (!found.allowed && !found.installedSource) {
      await this.#fetch("claude", signal);
      signal.throwIfAborted();
      found = await claude.inspect();
      signal.throwIfAborted();
    }
    if (!found.allowed) throw new Error(found.detail);
    return { ready: true, version: found.version };
  }

  async #prepareOwn(engine: EngineHost, signal: AbortSignal): Promise<PreparedAgent> {
    let found = await engine.resolve();
    signal.throwIfAborted();
    if (!found) {
      await this.#fetch("zundra-acp", signal);
      signal.throwIfAborted();
      found = await engine.resolve();
    }
    if (!found) throw new Error("Set up Zundra in Settings to continue.");
    return { ready: true, version: found.version };
  }

  /** Whoever asked for it hears by the answer; other windows and devices by the event. */
  async #fetch(kind: "claude" | "zundra-acp", signal: AbortSignal): Promise<void> {
    const { dependencies, emit } = this.#options;
    await dependencies.ensure(kind, signal);
    emit({ type: "agents-updated" });
  }

  async #prepareCodex(signal: AbortSignal): Promise<PreparedAgent> {
    const { core } = this.#options;
    if (!core)
      throw new Error(
        "This agent must be repaired or installed through its existing installation source.",
      );
    this.#waiting += 1;
    try {
      await withLimits({ signal }, () => core.start());
      return { ready: true, version: core.snapshot.version ?? null };
    } catch (error) {
      if (signal.aborted && this.#waiting === 1) await core.cancelPreparation();
      if (signal.aborted) throw new CancelledError("Agent preparation was cancelled.");
      // Its own failure says only that there is no tool.
      const { error: reason } = core.snapshot;
      throw reason && !isCancellation(error) ? new Error(reason, { cause: error }) : error;
    } finally {
      this.#waiting -= 1;
    }
  }
}

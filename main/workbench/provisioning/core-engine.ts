import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isSameProgram } from "@zundra/gateway/executables";
import { UserError } from "@zundra/protocol/user-error";
import { CancelledError, isCancellation } from "@zundra/system/limits";
import { codexGateway, qualifyCodex, type CodexGateway } from "./codex-qualification.ts";
import { localAgentCandidates } from "./local-agents.ts";
import type { DownloadProgress, RuntimePreparationProgress } from "./preparation-progress.ts";
import { RuntimeDependencies } from "./runtime-dependencies.ts";
import type { StartupCheck } from "./startup-check.ts";

/** Included in the application package, installed by the user, or prepared by the program. */
export type CodexSource = "bundled" | "local" | "private";

export interface CoreEngineState extends DownloadProgress {
  phase: "checking" | "not-installed" | "preparing" | "downloading" | "ready" | "failed";
  source?: CodexSource;
  version?: string;
  profileId?: string;
  /** Tells the user what failed. */
  error?: string;
  /** Tells the user why the installed copies are not used. */
  localReason?: string;
}

export interface CoreEngineSnapshot extends CoreEngineState {
  installedSource: CodexSource | null;
  downloadBytes: number;
}

export interface CoreEngineOptions {
  /** The application-support folder. */
  root: string;
  startupCheck: StartupCheck;
  gateway?: CodexGateway;
  dependencies?: RuntimeDependencies;
  /** The user's own copies, instead of a search for them. */
  candidates?: readonly string[];
}

/** Why Codex can't be fetched, in words for the user. */
class FetchFailure extends Error {
  override name = "FetchFailure";
}

/**
 * Finds the one Codex executable that chats run on, and prepares it when asked to start without any.
 * The choice stands while its file stays as it was; whatever lies there later is judged anew.
 */
export class CoreEngine extends EventEmitter<{ changed: [CoreEngineSnapshot] }> {
  readonly dependencies: RuntimeDependencies;
  readonly #options: CoreEngineOptions;
  readonly #gateway: CodexGateway;
  #state: CoreEngineState = { phase: "checking" };
  #selection: { executable: string; identity: string } | undefined;
  /** The one inspection or start that runs. */
  #work: { controller: AbortController; outcome: Promise<unknown> } | undefined;
  #starting: Promise<string> | undefined;
  #stopped = false;

  constructor(options: CoreEngineOptions) {
    super();
    this.#options = options;
    this.#gateway = options.gateway ?? codexGateway;
    this.dependencies =
      options.dependencies ??
      new RuntimeDependencies({ root: join(options.root, "runtime-dependencies") });
    this.dependencies.on("progress", (progress) => this.#follow(progress));
  }

  get snapshot(): CoreEngineSnapshot {
    const { phase, source = null } = this.#state;
    return {
      ...this.#state,
      installedSource: phase === "ready" ? source : null,
      downloadBytes: this.dependencies.downloadBytes("codex"),
    };
  }

  /** The chosen executable. Fails while there is none; then the user can have one fetched. */
  get binary(): string {
    const executable = this.#checkedBinary();
    if (executable !== undefined) return executable;
    const size = Math.ceil(this.dependencies.downloadBytes("codex") / 1024 / 1024);
    throw new UserError("runtime.required", { components: "Codex", size });
  }

  #checkedBinary(): string | undefined {
    const { phase, source } = this.#state;
    if (phase !== "ready" || !this.#selection) return undefined;
    const { executable, identity } = this.#selection;
    if (source === "bundled" && !this.#isIncluded(executable)) return undefined;
    return isSameProgram(executable, identity) ? executable : undefined;
  }

  #isIncluded(executable: string): boolean {
    try {
      return this.dependencies.bundledCodex() === executable;
    } catch {
      return false;
    }
  }

  /** Looks for an executable that is here already, without downloading anything. */
  async inspectInstalled(signal?: AbortSignal): Promise<CoreEngineSnapshot> {
    if (this.#work) {
      await this.#work.outcome.catch(() => {});
    } else if (this.#checkedBinary() === undefined) {
      await this.#begin(async (own) => {
        await this.dependencies.removeAbandoned();
        await this.#resolveInstalled(own);
      }, signal);
    }
    return this.snapshot;
  }

  /** Gives the executable to run, preparing one when nothing usable is here. */
  async start(): Promise<string> {
    // An inspection that runs may find it.
    while (this.#work && !this.#starting) await this.#work.outcome;
    const executable = this.#checkedBinary();
    if (executable !== undefined) return executable;
    this.#starting ??= this.#startNow().finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  async #startNow(): Promise<string> {
    this.#update({ phase: "checking" });
    try {
      return await this.#begin(
        async (signal) => (await this.#resolveInstalled(signal)) ?? (await this.#prepare(signal)),
      );
    } catch (cause) {
      if (isCancellation(cause)) throw cause;
      throw new Error("The required Codex engine is unavailable. Retry workspace setup.", {
        cause,
      });
    }
  }

  /** Ends a running inspection or start and waits until it has come to rest. */
  async cancelPreparation(): Promise<void> {
    this.#work?.controller.abort(new CancelledError("Agent preparation was cancelled."));
    await this.#work?.outcome.catch(() => {});
  }

  /** Ends everything; what fails or reports because of it no longer shows. */
  async stop(): Promise<void> {
    this.#stopped = true;
    await Promise.all([this.cancelPreparation(), this.dependencies.stop()]);
  }

  /** For a program that goes on after all: work that `stop` ended still shows as running. */
  async resume(): Promise<void> {
    if (this.#stopped && this.#state.phase !== "ready") await this.inspectInstalled();
    this.#stopped = false;
  }

  /** Does the one piece of work that may run at a time, and shows how it fails. */
  #begin<Result>(
    run: (signal: AbortSignal) => Promise<Result>,
    outer?: AbortSignal,
  ): Promise<Result> {
    const controller = new AbortController();
    const signal = outer ? AbortSignal.any([controller.signal, outer]) : controller.signal;
    const outcome = Promise.resolve()
      .then(() => run(signal))
      .catch((error: unknown) => {
        const failed: CoreEngineState = { phase: "failed", error: failureMessage(error) };
        if (!this.#stopped) this.#update(signal.aborted ? { phase: "not-installed" } : failed);
        signal.throwIfAborted();
        throw error;
      })
      .finally(() => {
        this.#work = undefined;
      });
    this.#work = { controller, outcome };
    this.#stopped = false;
    return outcome;
  }

  async #resolveInstalled(signal: AbortSignal): Promise<string | undefined> {
    signal.throwIfAborted();
    const bundled = this.dependencies.bundledCodex();
    if (bundled) return this.#adopt(bundled, "bundled", signal);

    const refused = new Set<string>();
    for (const candidate of this.#candidates()) {
      signal.throwIfAborted();
      let version = "unidentified";
      try {
        return await this.#adopt(candidate, "local", signal, (read) => (version = read));
      } catch {
        signal.throwIfAborted();
        refused.add(version);
      }
    }

    const prepared = this.dependencies.cachedCodex();
    if (prepared) return this.#adopt(prepared, "private", signal);
    const versions = [...refused].join(", ");
    this.#update({
      phase: "not-installed",
      ...(versions !== "" && {
        localReason: `Codex ${versions} has no verified workspace adapter. Your existing installation is unchanged.`,
      }),
    });
    return undefined;
  }

  #candidates(): readonly string[] {
    const { candidates } = this.#options;
    const ofApps = this.#gateway.CODEX_APP_BINARIES.filter((path) => existsSync(path));
    return candidates ?? [...localAgentCandidates("codex"), ...ofApps];
  }

  async #prepare(signal: AbortSignal): Promise<string> {
    this.#update({ phase: "preparing", source: "private" });
    const executable = await this.dependencies.ensure("codex", signal).catch((cause: unknown) => {
      throw isCancellation(cause) || !(cause instanceof Error)
        ? cause
        : new FetchFailure(cause.message, { cause });
    });
    if (!existsSync(executable)) throw new Error("Required engine preparation did not complete.");
    return this.#adopt(executable, "private", signal);
  }

  /** Chooses the executable if the program can work with it. */
  async #adopt(
    executable: string,
    source: CodexSource,
    signal: AbortSignal,
    onVersion: (version: string) => void = () => {},
  ): Promise<string> {
    const { identity, version, profileId } = await qualifyCodex({
      executable,
      installed: source === "local",
      gateway: this.#gateway,
      root: this.#options.root,
      resources: this.dependencies.resources,
      signal,
      startupCheck: this.#options.startupCheck,
      onVersion,
    });
    signal.throwIfAborted();
    this.#selection = { executable, identity };
    this.#update({ phase: "ready", source, version, profileId });
    return executable;
  }

  #follow({ agent, phase, ...progress }: RuntimePreparationProgress): void {
    if (agent !== "codex" || this.#stopped) return;
    // A prepared copy still has to be qualified.
    const shown = { cancelled: "not-installed", ready: "preparing" } as const;
    this.#update({
      ...progress,
      source: "private",
      phase: phase === "cancelled" || phase === "ready" ? shown[phase] : phase,
    });
  }

  #update(state: CoreEngineState): void {
    const { localReason } = this.#state;
    const keepsReason = state.source === "private" && localReason !== undefined;
    this.#state = keepsReason ? { localReason, ...state } : state;
    this.emit("changed", this.snapshot);
  }
}

function failureMessage(error: unknown): string {
  if (error instanceof FetchFailure) return error.message;
  return /windows.*(?:sandbox|mxc)|native mxc is unavailable/i.test(String(error))
    ? "This Windows device cannot enforce the required file permissions. Cloud conversations remain available."
    : "The installed Codex runtime could not be verified. Your existing installation is unchanged.";
}

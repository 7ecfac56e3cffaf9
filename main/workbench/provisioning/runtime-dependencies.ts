import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { gatewayDistPath } from "@zundra/gateway/home";
import { legacyZundra } from "@zundra/protocol/engine-identity";
import { CancelledError } from "@zundra/system/limits";
import { findIncludedAgent, type IncludedAgent } from "./bundled-runtimes.ts";
import { explainDiskFailure } from "./disk-failure.ts";
import { ZundraAcpDelivery } from "./engine-delivery.ts";
import { installNpmRuntime } from "./npm-runtime.ts";
import { removeOlderRuntimes } from "./older-runtimes.ts";
import { checkPreparedRuntime } from "./prepared-runtime.ts";
import type { PreparationReport, RuntimePreparationProgress } from "./preparation-progress.ts";
import { readRuntimeManifest, type RuntimeInstallManifest } from "./runtime-manifest.ts";
import { canPrepareSdk, prepareSdk, type SdkBundleOptions } from "./sdk-bundle.ts";
import { SharedJobs, type SharedJob } from "./shared-jobs.ts";
import { removeAbandonedStaging } from "./staging.ts";

export type RuntimeKind = IncludedAgent | "zundra-acp" | "zundra-sdk";

export interface RuntimeDependenciesOptions {
  /** The folder of all prepared runtimes. */
  root: string;
  /** The folder of the installation manifests. */
  resourcesDirectory?: string;
  sdkResourcesDirectory?: string;
  sdkPrepareHelper?: string;
  fetchImpl?: typeof fetch;
  /** Variables through which child processes reach the network. */
  networkEnv?: () => Promise<Record<string, string>>;
  /** Writes into the program's log, which is where it goes without this. */
  onProblem?: (message: string, error: unknown) => void;
}

const application = dirname(gatewayDistPath);

/**
 * Prepares the agent tools that the program may fetch by itself, each in a folder of its own. At most
 * one preparation of a tool runs at a time, shared by all who ask for it.
 */
export class RuntimeDependencies extends EventEmitter<{ progress: [RuntimePreparationProgress] }> {
  readonly resources: string;
  readonly sdkResources: string;
  readonly sdkCache: string;
  readonly zundraAcp: ZundraAcpDelivery;
  readonly #options: RuntimeDependenciesOptions;
  readonly #sdk: SdkBundleOptions;
  readonly #jobs = new SharedJobs<string>();
  /** Prepared agents that were found damaged. */
  readonly #refused = new Set<IncludedAgent>();
  #stopping = false;

  constructor(options: RuntimeDependenciesOptions) {
    super();
    const { root, fetchImpl, networkEnv } = options;
    this.#options = options;
    this.resources = options.resourcesDirectory ?? join(application, "resources/runtime-install");
    this.sdkResources = options.sdkResourcesDirectory ?? join(application, "resources/zundra-sdk");
    const earlierSdkCache = join(root, legacyZundra.sdkAdapter);
    this.sdkCache = existsSync(earlierSdkCache) ? earlierSdkCache : join(root, "zundra-sdk");
    this.zundraAcp = new ZundraAcpDelivery(root, fetchImpl, this.resources);
    this.#sdk = {
      resources: this.sdkResources,
      script: options.sdkPrepareHelper ?? join(application, "scripts/prepare-zundra-sdk"),
      cacheRoot: this.sdkCache,
      networkEnv,
      fetchImpl,
    };
  }

  manifest(agent: IncludedAgent): RuntimeInstallManifest {
    return readRuntimeManifest(this.resources, agent);
  }

  /** Whether `ensure` could fetch this kind here. */
  canPrepare(kind: RuntimeKind): boolean {
    try {
      if (kind === "zundra-acp") return this.zundraAcp.canPrepare;
      if (kind === "zundra-sdk") return canPrepareSdk(this.#sdk);
      if (findIncludedAgent(kind, this.resources)) return false;
      this.manifest(kind);
      return true;
    } catch {
      return false;
    }
  }

  /** How much a preparation would download; 0 when nobody knows. */
  downloadBytes(kind: RuntimeKind): number {
    if (kind === "zundra-acp") return this.zundraAcp.downloadBytes;
    if (kind === "zundra-sdk") return 0;
    try {
      return this.manifest(kind).downloadBytes ?? 0;
    } catch {
      return 0;
    }
  }

  destination(agent: IncludedAgent, { version, platform, arch }: RuntimeInstallManifest): string {
    return join(this.#options.root, `${agent}-${version}-${platform}-${arch}`);
  }

  /** The executable that the application package includes, if it does. */
  bundledCodex(): string | undefined {
    return findIncludedAgent("codex", this.resources);
  }

  bundledClaude(): string | undefined {
    return findIncludedAgent("claude", this.resources);
  }

  /** The executable prepared earlier, if there is one. */
  cachedCodex(): string | undefined {
    return this.#cached("codex");
  }

  cachedClaude(): string | undefined {
    return this.#cached("claude");
  }

  #cached(agent: IncludedAgent): string | undefined {
    try {
      const manifest = this.manifest(agent);
      return checkPreparedRuntime(this.destination(agent, manifest), agent, manifest);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
      // It is asked for again and again.
      if (!this.#refused.has(agent)) this.#log(`${agent} can't be used as it lies in`, error);
      this.#refused.add(agent);
      throw error;
    }
  }

  /** What the user reads names no folder. */
  #log(problem: string, error: unknown): void {
    const { root, onProblem = console.error } = this.#options;
    onProblem(`${problem} ${root}:`, error);
  }

  /**
   * The executable of this kind, prepared first where it is missing; for the SDK its folder. A caller
   * who withdraws through `signal` ends the work only when nobody else waits for it, and then hears of
   * it once nothing is being written any more.
   */
  async ensure(kind: RuntimeKind, signal?: AbortSignal): Promise<string> {
    for (;;) {
      if (this.#stopping || signal?.aborted) {
        throw new CancelledError("Agent preparation was cancelled.");
      }
      const included = isPackaged(kind) && findIncludedAgent(kind, this.resources);
      if (included) return included;
      const job = this.#jobs.open(kind, (end) => this.#prepare(kind, end));
      if (!job.cancelled) return outcomeFor(job, signal);
      await job.settled();
    }
  }

  /** Ends the preparation of this kind, whoever waits for it. */
  async cancel(kind: RuntimeKind): Promise<void> {
    await this.#jobs.get(kind)?.cancel();
  }

  async stop(): Promise<void> {
    this.#stopping = true;
    await Promise.all(this.#jobs.all().map((job) => job.cancel()));
    this.#stopping = false;
  }

  /** Removes what a killed program left of its preparations. */
  removeAbandoned(): Promise<void> {
    return removeAbandonedStaging(this.#options.root);
  }

  /** Removes earlier versions of what has been here since before that time. */
  async removeOlder(before: number): Promise<void> {
    for (const agent of ["codex", "claude"] as const) {
      const present = this.destination(agent, this.manifest(agent));
      await removeOlderRuntimes(present, new RegExp(`^${agent}-\\d`), before);
    }
  }

  async #prepare(kind: RuntimeKind, signal: AbortSignal): Promise<string> {
    const agent = isPackaged(kind) ? kind : "zundra";
    // What is found ready has nothing to report, except for the engine, which always ends in "ready".
    let begun = kind === "zundra-acp";
    const report: PreparationReport = (phase, progress) => {
      begun = true;
      this.emit("progress", { agent, phase, ...progress });
    };
    try {
      const path = await this.#run(kind, signal, report);
      if (begun) this.emit("progress", { agent, phase: "ready" });
      return path;
    } catch (error) {
      const phase = signal.aborted ? "cancelled" : "failed";
      if (begun) this.emit("progress", { agent, phase });
      if (!signal.aborted) this.#log(`${kind} could not be prepared in`, error);
      throw explainDiskFailure(error);
    }
  }

  async #run(kind: RuntimeKind, signal: AbortSignal, report: PreparationReport): Promise<string> {
    if (kind === "zundra-acp") return this.zundraAcp.prepare(signal, report);
    if (kind === "zundra-sdk") {
      if (!this.canPrepare(kind)) {
        throw new Error("Zundra preparation is not available for this platform.");
      }
      report("preparing");
      return prepareSdk(this.#sdk, signal);
    }
    const prepared = this.#cached(kind);
    if (prepared) return prepared;
    const manifest = this.manifest(kind);
    return installNpmRuntime({
      agent: kind,
      manifest,
      root: this.#options.root,
      destination: this.destination(kind, manifest),
      signal,
      fetchImpl: this.#options.fetchImpl,
      report,
    });
  }
}

function isPackaged(kind: RuntimeKind): kind is IncludedAgent {
  return kind === "codex" || kind === "claude";
}

async function outcomeFor(job: SharedJob<string>, signal?: AbortSignal): Promise<string> {
  const consumer = Symbol("consumer");
  let withdrawal: Promise<void> | undefined;
  const withdraw = () => {
    withdrawal = job.withdraw(consumer);
  };
  signal?.addEventListener("abort", withdraw, { once: true });
  try {
    return await job.join(consumer);
  } finally {
    signal?.removeEventListener("abort", withdraw);
    await withdrawal;
  }
}

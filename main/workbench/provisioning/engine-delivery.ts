import { lstatSync, realpathSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import {
  localArtifacts,
  ZUNDRA_ACP_ARTIFACT,
  ZUNDRA_ACP_ARTIFACTS,
  engineTarget,
  zundraAcpDeliverySupportedPlatform,
  type EngineArtifact,
  type EngineBuild,
} from "./engine-artifacts.ts";
import { engineCandidates, engineFolderName, type EngineCandidate } from "./engine-candidates.ts";
import { downloadEngineArchive } from "./engine-download.ts";
import { fingerprint, provenFingerprint } from "./engine-executable.ts";
import { unpackAndVerify } from "./engine-unpacking.ts";
import type { PreparationReport } from "./preparation-progress.ts";
import { inStagingFolder, publishFolder } from "./staging.ts";

export interface EngineRuntime {
  binary: string;
  version: string;
  source: EngineCandidate["source"];
}

export interface EngineDeliveryOptions {
  /** Takes the place of what the running system's pinned build has there. */
  artifactOverride?: Partial<EngineArtifact>;
  /** Looks at nothing outside the program's own folders. */
  isolated?: boolean;
  /** The user's own executables, instead of a search for them. */
  candidates?: () => string[];
}

interface Selection {
  runtime: EngineRuntime;
  size: number;
  fingerprint: string;
}

/** Finds an official executable of the engine on this computer, or fetches the pinned one. */
export class ZundraAcpDelivery {
  readonly #root: string;
  readonly #fetch: typeof fetch | undefined;
  readonly #resources: string;
  readonly #options: EngineDeliveryOptions;
  readonly #artifact: EngineArtifact;
  #selection: Selection | undefined;
  #inspection: Promise<EngineRuntime | undefined> | undefined;

  constructor(
    root: string,
    fetchImpl: typeof fetch | undefined,
    resources: string,
    options: EngineDeliveryOptions = {},
  ) {
    this.#root = root;
    this.#fetch = fetchImpl;
    this.#resources = resources;
    this.#options = options;
    this.#artifact = {
      ...(ZUNDRA_ACP_ARTIFACTS[engineTarget()] ?? ZUNDRA_ACP_ARTIFACT),
      ...options.artifactOverride,
    };
  }

  get downloadBytes(): number {
    return this.#artifact.compressedSize;
  }

  /** Where the fetched engine is installed. */
  get binary(): string {
    return join(this.#root, engineFolderName(), this.#artifact.entrypoint);
  }

  /** Whether a missing engine could be fetched on this system. */
  get canPrepare(): boolean {
    return zundraAcpDeliverySupportedPlatform(this.#artifact) && this.#artifact.url !== "";
  }

  /**
   * The engine to run, or nothing when this computer has none. Once found it stays the same until
   * the program ends, and is refused when its file changes.
   */
  async resolve(): Promise<EngineRuntime | undefined> {
    if (!zundraAcpDeliverySupportedPlatform(this.#artifact)) return undefined;
    if (this.#selection) return this.#selected(this.#selection);
    this.#inspection ??= this.#inspectCandidates().finally(() => {
      this.#inspection = undefined;
    });
    return this.#inspection;
  }

  #selected({ runtime, size, fingerprint: qualified }: Selection): EngineRuntime {
    try {
      if (fingerprint(runtime.binary, size) === qualified) return runtime;
    } catch {
      // A file that has gone has changed too.
    }
    throw new Error(
      "The selected Zundra engine changed. Reopen Zundra to verify the new executable.",
    );
  }

  async #inspectCandidates(): Promise<EngineRuntime | undefined> {
    if (lstatSync(this.#root, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error("The runtime installation path was redirected.");
    }
    const candidates = engineCandidates({
      installed: this.binary,
      entrypoint: this.#artifact.entrypoint,
      resources: this.#resources,
      isolated: this.#options.isolated ?? false,
      candidates: this.#options.candidates,
    });
    for (const candidate of candidates) {
      const runtime =
        candidate.source === "local"
          ? await this.#tryLocal(candidate.path).catch(() => undefined)
          : await this.#tryPrivate(candidate);
      if (runtime) return runtime;
    }
    return undefined;
  }

  async #tryLocal(path: string): Promise<EngineRuntime | undefined> {
    return this.#select(realpathSync(path), "local", [this.#artifact, ...localArtifacts()]);
  }

  async #tryPrivate({
    path,
    source,
    managed,
  }: EngineCandidate): Promise<EngineRuntime | undefined> {
    const binary = realPathIfThere(path);
    if (binary === undefined) return undefined;
    const folder = dirname(path);
    const isInPlace =
      !lstatSync(folder).isSymbolicLink() && binary === join(realpathSync(folder), basename(path));
    if (!isInPlace) {
      throw new Error("The private Zundra runtime was redirected. Its files were preserved.");
    }
    const runtime = await this.#select(binary, source, [this.#artifact]);
    if (!runtime && managed) {
      throw new Error(
        "The managed Zundra runtime failed integrity verification. Its files were preserved.",
      );
    }
    return runtime;
  }

  /** Takes the executable if it is one of the builds. */
  async #select(
    binary: string,
    source: EngineRuntime["source"],
    builds: EngineBuild[],
    signal?: AbortSignal,
  ): Promise<EngineRuntime | undefined> {
    for (const build of builds) {
      const proven = await provenFingerprint(binary, build, signal);
      if (proven === "") continue;
      const runtime = { binary, version: build.version, source };
      this.#selection = { runtime, size: build.executableSize, fingerprint: proven };
      return runtime;
    }
    return undefined;
  }

  /** Gives the engine to run, fetching the pinned build when this computer has none. */
  async prepare(signal: AbortSignal, report: PreparationReport): Promise<string> {
    signal.throwIfAborted();
    const found = await this.resolve();
    if (found) return found.binary;
    if (!this.canPrepare) {
      throw new Error("The verified Zundra runtime is not available for this platform.");
    }
    await inStagingFolder(this.#root, "acp", (staging) => this.#install(staging, signal, report));
    const selected = await this.#select(
      realpathSync(this.binary),
      "private",
      [this.#artifact],
      signal,
    );
    if (!selected) throw new Error("The extracted engine failed integrity verification.");
    return this.binary;
  }

  async #install(staging: string, signal: AbortSignal, report: PreparationReport): Promise<void> {
    const { compressedSize, entrypoint, url } = this.#artifact;
    const archive = join(staging, "runtime.br");
    const folder = join(staging, engineFolderName());
    const onProgress = (percent: number, downloadedBytes: number) =>
      report("downloading", { percent, downloadedBytes, totalBytes: compressedSize });
    onProgress(0, 0);
    await downloadEngineArchive({
      url,
      totalBytes: compressedSize,
      path: archive,
      signal,
      fetchImpl: this.#fetch,
      onProgress,
    });
    signal.throwIfAborted();
    report("preparing");
    await mkdir(folder, { mode: 0o700 });
    await unpackAndVerify(archive, join(folder, entrypoint), this.#artifact, signal);
    signal.throwIfAborted();
    await publishFolder(folder, dirname(this.binary));
  }
}

function realPathIfThere(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}

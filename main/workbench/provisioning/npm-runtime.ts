import { accessSync, constants, existsSync, lstatSync, realpathSync } from "node:fs";
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { gatewayDistPath } from "@zundra/gateway/home";
import { isInside } from "../../files/inside.ts";
import { downloadRuntimeArchive } from "./archive-download.ts";
import type { IncludedAgent } from "./bundled-runtimes.ts";
import { digestOfFile } from "./file-digest.ts";
import { unpackPackage } from "./package-archive.ts";
import { hasLostItsExecutable, markPreparedRuntime } from "./prepared-runtime.ts";
import type { PreparationReport } from "./preparation-progress.ts";
import type { RuntimeInstallManifest } from "./runtime-manifest.ts";
import { inStagingFolder, publishFolder } from "./staging.ts";

const mebibyte = 1024 * 1024;
const maximumUnpacked = { codex: 768 * mebibyte, claude: 512 * mebibyte };

const licence = "CODEX-LICENSE";

export interface NpmRuntimeRequest {
  agent: IncludedAgent;
  manifest: RuntimeInstallManifest;
  /** Where all prepared runtimes lie. */
  root: string;
  /** The folder that this one gets. What is there already stays, and the installation fails. */
  destination: string;
  signal: AbortSignal;
  fetchImpl?: typeof fetch | undefined;
  report: PreparationReport;
}

/** Fetches, proves, unpacks and installs the pinned npm package of an agent. Gives its executable. */
export async function installNpmRuntime(request: NpmRuntimeRequest): Promise<string> {
  const { agent, manifest, root, destination, signal, report } = request;
  if (lstatSync(root, { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new Error("An existing runtime cache redirect was preserved.");
  }
  const earlier = lstatSync(destination, { throwIfNoEntry: false });
  if (earlier && !(earlier.isDirectory() && hasLostItsExecutable(destination, manifest))) {
    throw new Error("An unknown managed agent directory was preserved.", { cause: destination });
  }
  // Outside of the work folder a complete download outlives the end of the program.
  const archive = join(root, `zundra-${agent}-package.tgz`);
  return inStagingFolder(root, agent, async (staging) => {
    const folder = join(staging, "package");
    if (!(await isPackage(archive, manifest, signal))) {
      const path = join(staging, "runtime.tgz");
      await download(request, path);
      await rename(path, archive);
    }
    report("preparing");
    signal.throwIfAborted();
    await mkdir(folder, { mode: 0o700 });
    await unpackPackage(archive, folder, { maximumBytes: maximumUnpacked[agent], signal });
    await checkIdentity(folder, manifest);
    if (agent === "codex" && !existsSync(join(folder, licence))) {
      const text = await readFile(join(gatewayDistPath, "..", "resources", licence));
      await writeFile(join(folder, licence), text, { mode: 0o600 });
    }
    await markPreparedRuntime(folder, manifest, signal);
    signal.throwIfAborted();
    if (earlier) await rename(destination, join(staging, "earlier"));
    await publishFolder(folder, destination);
    return join(destination, manifest.entrypoint);
  }).finally(async () => {
    if (!signal.aborted) await rm(archive, { force: true });
  });
}

async function isPackage(
  path: string,
  { integrity }: RuntimeInstallManifest,
  signal: AbortSignal,
): Promise<boolean> {
  if (!existsSync(path)) return false;
  return `sha512-${await digestOfFile(path, "sha512", "base64", signal)}` === integrity;
}

async function download(request: NpmRuntimeRequest, path: string): Promise<void> {
  const { manifest, signal, fetchImpl, report } = request;
  report("downloading", { percent: 0, downloadedBytes: 0, totalBytes: manifest.downloadBytes });
  await downloadRuntimeArchive({
    url: manifest.url,
    bytes: manifest.downloadBytes,
    integrity: manifest.integrity,
    path,
    signal,
    fetchImpl,
    onProgress: (downloadedBytes, totalBytes) => {
      const percent = totalBytes && Math.min(100, Math.floor((downloadedBytes / totalBytes) * 100));
      report("downloading", { percent, downloadedBytes, totalBytes });
    },
  });
}

async function checkIdentity(folder: string, manifest: RuntimeInstallManifest): Promise<void> {
  const { name, version } = JSON.parse(await readFile(join(folder, "package.json"), "utf8")) as {
    name?: unknown;
    version?: unknown;
  };
  const executable = join(folder, manifest.entrypoint);
  const isTheAgent =
    name === manifest.packageName &&
    version === manifest.packageVersion &&
    lstatSync(executable, { throwIfNoEntry: false })?.isFile() &&
    isInside(realpathSync(folder), realpathSync(executable));
  if (!isTheAgent) {
    throw new Error("The downloaded agent identity differs from its pinned package.");
  }
  accessSync(executable, constants.X_OK);
}

import { accessSync, constants, lstatSync, readFileSync, realpathSync, type Stats } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "@zundra/system/replace-file";
import * as z from "zod";
import { isInside } from "../../files/inside.ts";
import type { IncludedAgent } from "./bundled-runtimes.ts";
import { digestOfFile, sha256OfFile } from "./file-digest.ts";
import type { RuntimeInstallManifest } from "./runtime-manifest.ts";

const markerName = ".zundra-runtime.json";

const markerSchema = z.object({
  format: z.literal(1),
  version: z.string(),
  integrity: z.string(),
  size: z.number(),
  sha256: z.string().optional(),
  /** The state in which the executable had this digest; it is read again only in another one. */
  state: z.string().optional(),
});

type Marker = z.infer<typeof markerSchema>;

/** Changes with every write to a file, whatever its times are set to. */
function stateOf({ ino, size, mtimeMs, ctimeMs }: Stats): string {
  return [ino, size, mtimeMs, ctimeMs].join(":");
}

/** Writes down what the unpacked package is and that its executable was proven. */
export async function markPreparedRuntime(
  folder: string,
  manifest: RuntimeInstallManifest,
  signal: AbortSignal,
): Promise<void> {
  const executable = join(folder, manifest.entrypoint);
  const sha256 = await digestOfFile(executable, "sha256", "hex", signal);
  const status = lstatSync(executable);
  const marker: Marker = {
    format: 1,
    version: manifest.version,
    integrity: manifest.integrity,
    size: status.size,
    sha256,
    state: stateOf(status),
  };
  replaceFile(join(folder, markerName), JSON.stringify(marker), { onlyNew: true });
}

/**
 * The executable of a runtime prepared earlier, proven to be the one that was prepared. Fails with
 * `ENOENT` when there is none, and with a sentence when there is something else.
 */
export function checkPreparedRuntime(
  folder: string,
  agent: IncludedAgent,
  manifest: RuntimeInstallManifest,
): string {
  if (lstatSync(folder).isSymbolicLink()) {
    throw new Error("A managed agent path was redirected; its files were preserved.");
  }
  const markerPath = join(folder, markerName);
  if (lstatSync(markerPath).isSymbolicLink()) {
    throw new Error("A managed agent marker was redirected.");
  }
  const marker = readMarker(markerPath);
  const executable = join(folder, manifest.entrypoint);
  const status = lstatSync(executable);
  const known =
    status.isFile() &&
    marker?.version === manifest.version &&
    marker.integrity === manifest.integrity &&
    marker.size === status.size;
  if (!known) throw new Error("An unknown managed agent was preserved.");
  if (!isInside(realpathSync(folder), realpathSync(executable))) {
    throw new Error("A managed agent was redirected.");
  }
  // Older copies of Claude Code were prepared without a digest.
  const needsProof = agent === "codex" || marker.sha256 !== undefined;
  const state = stateOf(status);
  const isProven = marker.sha256 !== undefined && marker.state === state;
  if (needsProof && !isProven) {
    if (sha256OfFile(executable) !== marker.sha256) {
      throw new Error("A managed engine changed and was preserved.");
    }
    rememberState(markerPath, { ...marker, state });
  }
  accessSync(executable, constants.X_OK);
  return executable;
}

/**
 * Whether a folder holds this very runtime without its executable, as virus scanners leave it. There is
 * then nothing to preserve.
 */
export function hasLostItsExecutable(folder: string, manifest: RuntimeInstallManifest): boolean {
  const isThere = (name: string) => lstatSync(join(folder, name), { throwIfNoEntry: false });
  if (!isThere(markerName)?.isFile() || isThere(manifest.entrypoint)) return false;
  const marker = readMarker(join(folder, markerName));
  return marker?.version === manifest.version && marker.integrity === manifest.integrity;
}

function readMarker(path: string): Marker | undefined {
  const text = readFileSync(path, "utf8");
  try {
    return markerSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}

/** After a move to another disk, for one, the bytes are the same in a new state. */
function rememberState(path: string, marker: Marker): void {
  try {
    replaceFile(path, JSON.stringify(marker));
  } catch {
    // Then it is read again next time.
  }
}

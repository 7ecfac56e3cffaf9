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

/** States proven since the program started, of executables whose marker doesn't know their state. */
const proven = new Map<string, string>();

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
  const hasProof = agent === "codex" || marker.sha256 !== undefined;
  if (hasProof && !isProven(executable, stateOf(status), marker)) {
    throw new Error("A managed engine changed and was preserved.");
  }
  accessSync(executable, constants.X_OK);
  return executable;
}

function readMarker(path: string): Marker | undefined {
  const text = readFileSync(path, "utf8");
  try {
    return markerSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}

function isProven(executable: string, state: string, marker: Marker): boolean {
  if (marker.sha256 === undefined) return false;
  if (marker.state === state || proven.get(executable) === state) return true;
  if (sha256OfFile(executable) !== marker.sha256) return false;
  proven.set(executable, state);
  return true;
}

import { lstatSync } from "node:fs";
import type { EngineBuild } from "./engine-artifacts.ts";
import { digestOfFile } from "./file-digest.ts";

/**
 * Changes whenever the file is written, replaced or gets other permissions. Empty for what can't be
 * an executable of this size.
 */
export function fingerprint(path: string, expectedSize: number): string {
  const status = lstatSync(path);
  const executable = process.platform === "win32" || (status.mode & 0o111) !== 0;
  if (!status.isFile() || status.size !== expectedSize || !executable) return "";
  const { dev, ino, size, mode, mtimeMs, ctimeMs } = status;
  return [dev, ino, size, mode, mtimeMs, ctimeMs].join(":");
}

/** The fingerprint of a file that has the bytes of this build; empty for any other. */
export async function provenFingerprint(
  path: string,
  build: EngineBuild,
  signal?: AbortSignal,
): Promise<string> {
  const before = fingerprint(path, build.executableSize);
  if (before === "") return "";
  const digest = await digestOfFile(path, "sha256", "hex", signal);
  const unchanged = fingerprint(path, build.executableSize) === before;
  return unchanged && digest === build.executableSha256 ? before : "";
}

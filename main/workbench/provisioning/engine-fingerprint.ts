import { realpathSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** What is shipped beside the executable, and must be of the same version. */
export const engineCompanion = `codex-code-mode-host${process.platform === "win32" ? ".exe" : ""}`;
export const engineDescription = "codex-package.json";

/** Changes when the engine's executable, or what is shipped beside it, was replaced. */
export function engineBundleFingerprint(bin: string): string {
  const { executable, folder, root } = engineBundleOf(bin);
  const parts = [executable, stampOf(executable), stampOf(join(folder, engineCompanion))];
  if (root) parts.push(stampOf(join(root, engineDescription)));
  return parts.join("|");
}

/** Another one means that the file was replaced or written to. */
export function stampOf(path: string): string {
  const status = examine(path);
  return status ? `${status.ino}:${status.size}:${status.mtimeMs}` : "missing";
}

export function engineBundleOf(bin: string): { executable: string; folder: string; root?: string } {
  const executable = examine(bin) ? realpathSync(bin) : bin;
  const folder = dirname(executable);
  return { executable, folder, ...(basename(folder) === "bin" && { root: dirname(folder) }) };
}

export function examine(path: string) {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

import { constants, realpathSync, statSync } from "node:fs";
import { copyFile, lstat, mkdir, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

const companion = `codex-code-mode-host${process.platform === "win32" ? ".exe" : ""}`;
const description = "codex-package.json";

/** Changes when the engine's executable, or what is shipped beside it, was replaced. */
export function engineBundleFingerprint(bin: string): string {
  const { executable, folder, root } = bundleOf(bin);
  const parts = [executable, stamp(executable), stamp(join(folder, companion))];
  if (root) parts.push(stamp(join(root, description)));
  return parts.join("|");
}

function stamp(path: string): string {
  const status = examine(path);
  return status ? `${status.ino}:${status.size}:${status.mtimeMs}` : "missing";
}

function bundleOf(bin: string): { executable: string; folder: string; root?: string } {
  const executable = examine(bin) ? realpathSync(bin) : bin;
  const folder = dirname(executable);
  return { executable, folder, ...(basename(folder) === "bin" && { root: dirname(folder) }) };
}

function examine(path: string) {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

export interface StagedEngine {
  /** What to launch. */
  path: string;
  /** The copy's folder, to remove once the engine has ended. */
  stagedRoot?: string;
}

/**
 * An engine that comes with a companion runs from a copy in its home: an update of the installed
 * files can't mix two versions in one running engine. Without a copy it runs where it is.
 */
export async function stageEngineBundle(bin: string, home: string): Promise<StagedEngine> {
  if (!examine(bin)) return { path: bin };
  const { executable, folder, root } = bundleOf(bin);
  if (!examine(join(folder, companion))) return { path: executable };

  const stagedRoot = join(home, ".engine-bundle");
  const stagedFolder = join(stagedRoot, "bin");
  const path = join(stagedFolder, basename(bin));
  try {
    await rm(stagedRoot, { recursive: true, force: true });
    await mkdir(stagedRoot, { mode: 0o700 });
    if (root && examine(join(root, description))) {
      await copyTree(folder, stagedFolder);
      for (const name of [description, "codex-path", "codex-resources"]) {
        if (examine(join(root, name))) await copyTree(join(root, name), join(stagedRoot, name));
      }
    } else {
      await mkdir(stagedFolder, { mode: 0o700 });
      await cloneFile(executable, path);
      await cloneFile(join(folder, companion), join(stagedFolder, companion));
    }
    if (examine(path)) return { path, stagedRoot };
  } catch {
    // It runs where it is then.
  }
  await removeStagedEngine(stagedRoot);
  return { path: bin };
}

export async function removeStagedEngine(stagedRoot: string | undefined): Promise<void> {
  if (stagedRoot) await rm(stagedRoot, { recursive: true, force: true }).catch(() => {});
}

/** Copies files and folders, and passes over links, sockets and devices. */
async function copyTree(from: string, to: string): Promise<void> {
  const status = await lstat(from);
  if (status.isFile()) await cloneFile(from, to);
  if (!status.isDirectory()) return;
  await mkdir(to, { mode: 0o700 });
  for (const name of await readdir(from)) await copyTree(join(from, name), join(to, name));
}

/**
 * Costs neither time nor space where the disk can share the content until one of the two changes. A
 * hard link never would, but who can write to the engine's home could then change the installed file.
 */
function cloneFile(from: string, to: string): Promise<void> {
  return copyFile(from, to, constants.COPYFILE_FICLONE);
}

import { constants, readdirSync, readFileSync } from "node:fs";
import { copyFile, lstat, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import {
  engineBundleFingerprint,
  engineBundleOf,
  engineCompanion,
  engineDescription,
  examine,
  stampOf,
} from "../provisioning/engine-fingerprint.ts";

/**
 * How long the copy of an engine is there: for the next start, too, or only while it runs. What lives but for a
 * moment needs none.
 */
export type EngineCopy = "kept" | "while it runs" | "none";

export interface StagedEngine {
  /** What to launch. */
  path: string;
  /** The copy's folder, where it has to go once the engine has ended. */
  stagedRoot?: string;
}

/**
 * An engine that comes with a companion runs from a copy in its home: an update of the installed
 * files can't mix two versions in one running engine. Without a copy it runs where it is.
 */
export async function stageEngineBundle(
  bin: string,
  home: string,
  copy: EngineCopy,
): Promise<StagedEngine> {
  if (!examine(bin)) return { path: bin };
  const { executable, folder } = engineBundleOf(bin);
  if (copy === "none" || !examine(join(folder, engineCompanion))) return { path: executable };

  const stagedRoot = copyIn(home);
  const path = join(stagedRoot, "bin", basename(bin));
  const staged = { path, ...(copy !== "kept" && { stagedRoot }) };
  const origin = originOf(stagedRoot);
  const state = () => [engineBundleFingerprint(bin), ...stampsOfCopy(stagedRoot)].join("\n");
  if (textOf(origin) === state()) return staged;
  try {
    const before = engineBundleFingerprint(bin);
    await copyBundle(bin, stagedRoot, path);
    if (engineBundleFingerprint(bin) === before) await writeFile(origin, state());
    if (examine(path)) return staged;
  } catch {
    // It runs where it is then.
  }
  await removeStagedEngine(stagedRoot);
  return { path: bin };
}

const copyIn = (home: string) => join(home, ".engine-bundle");

const originOf = (stagedRoot: string) => join(stagedRoot, "copied-from");

/** Of every file: a cleaner of disks may take some, and so does a removal that was broken off. */
function stampsOfCopy(stagedRoot: string): string[] {
  if (!examine(stagedRoot)) return [];
  return readdirSync(stagedRoot, { recursive: true, encoding: "utf8" })
    .map((name) => join(stagedRoot, name))
    .filter((file) => file !== originOf(stagedRoot) && examine(file)?.isFile())
    .map((file) => `${file} ${stampOf(file)}`)
    .toSorted();
}

/** The next start copies the engine anew. A power cut may have damaged the copy, and nothing else shows it. */
export function distrustCopy(home: string): Promise<void> {
  return rm(originOf(copyIn(home)), { force: true });
}

function textOf(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}

async function copyBundle(bin: string, stagedRoot: string, path: string): Promise<void> {
  const { executable, folder, root } = engineBundleOf(bin);
  const stagedFolder = join(stagedRoot, "bin");
  await rm(stagedRoot, { recursive: true, force: true });
  await mkdir(stagedRoot, { mode: 0o700 });
  if (root && examine(join(root, engineDescription))) {
    await copyTree(folder, stagedFolder);
    for (const name of [engineDescription, "codex-path", "codex-resources"]) {
      if (examine(join(root, name))) await copyTree(join(root, name), join(stagedRoot, name));
    }
  } else {
    await mkdir(stagedFolder, { mode: 0o700 });
    await cloneFile(executable, path);
    await cloneFile(join(folder, engineCompanion), join(stagedFolder, engineCompanion));
  }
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

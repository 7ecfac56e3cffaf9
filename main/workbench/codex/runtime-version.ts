import { constants, cpSync, existsSync, lstatSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { UserError } from "@zundra/protocol/user-error";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { readJsonState } from "@zundra/system/json-state";
import { atomicJson } from "@zundra/system/replace-file";
import { entriesOf } from "../../files/remove-named.ts";

/** Which engine version owns the data below a folder: another one may migrate or misread it. */
interface Stamp {
  format: 1;
  engineVersion: string;
  profileId: string;
  migratedFrom?: { engineVersion: string; profileId: string };
}

export interface CodexRuntimeScope {
  /** Where the engine's data lies. */
  root: string;
  /** Of the engine's threads: "legacy" for the shared data, else the version. */
  namespace: string;
}

/** Versions that may take over data from the time before there were stamps. */
const verifiedBaselines: readonly string[] = ["0.154.0", "0.166.0"];

const verifiedUpgrades = [
  {
    from: { engineVersion: "0.154.0", profileId: "codex-v2-20260912" },
    to: { engineVersion: "0.166.0", profileId: "codex-v2-20261029" },
  },
];

const stampPath = (root: string) => join(root, "runtime/compatibility.json");
const corePath = (root: string) => join(root, "runtime/codex");

/** Finds the data of an engine version: the shared one, or some of its own. */
export function codexRuntimeScope(
  root: string,
  version: string,
  profileId: string,
  pinnedVersion: string,
): CodexRuntimeScope {
  if (!/^\d+\.\d+\.\d+(?:-[a-zA-Z0-9.-]+)?$/.test(version)) {
    throw new Error("Invalid engine version.");
  }
  refuseLinks(root);
  if (version === pinnedVersion || isStampedFor(root, version, profileId)) {
    return { root, namespace: "legacy" };
  }
  const engines = join(root, "runtime/codex-engines");
  const own = join(engines, version);
  refuseLink(engines);
  refuseLink(own);
  refuseLinks(own);
  return { root: own, namespace: version };
}

function refuseLinks(root: string): void {
  const names = ["runtime", "runtime/codex", "runtime/codex-native", "runtime/compatibility.json"];
  for (const name of names) refuseLink(join(root, name));
}

function refuseLink(path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new Error("Redirected runtime data was preserved.");
  }
}

/** An unreadable stamp is nobody's, so that no other engine opens data that it may not know. */
function isStampedFor(root: string, engineVersion: string, profileId: string): boolean {
  try {
    return names(readStamp(root), { engineVersion, profileId });
  } catch {
    return false;
  }
}

function readStamp(root: string): Partial<Stamp> | undefined {
  return readJsonState<Partial<Stamp> | undefined>(stampPath(root), {
    empty: () => undefined,
    accept: (value) => value ?? {},
  });
}

type Owner = Pick<Stamp, "engineVersion" | "profileId">;

function names(stamp: Partial<Stamp> | undefined, owner: Owner): boolean {
  return (
    stamp?.format === 1 &&
    stamp.engineVersion === owner.engineVersion &&
    stamp.profileId === owner.profileId
  );
}

/**
 * Makes sure that an engine may use the data below `root`, and marks the data as its own. A known
 * upgrade takes a copy of the data first; any other change of owner is refused. With a damaged mark the data counts as
 * unmarked.
 */
export function claimRuntimeVersion(root: string, engineVersion: string, profileId: string): void {
  const owner: Owner = { engineVersion, profileId };
  const stamp = readOrBeginAnew(stampPath(root), console.error, () => readStamp(root));
  if (names(stamp, owner)) return;
  if (!stamp) {
    if (!verifiedBaselines.includes(engineVersion) && hasCoreData(root)) {
      throw new UserError("error.engineMigration");
    }
    writeStamp(root, { format: 1, ...owner });
    return;
  }
  const upgrade = verifiedUpgrades.find(
    ({ from, to }) => names(stamp, from) && names({ format: 1, ...owner }, to),
  );
  if (!upgrade) throw new UserError("error.engineVersionData");
  checkpointRuntimeData(root, upgrade.from.engineVersion, engineVersion);
  writeStamp(root, { format: 1, ...owner, migratedFrom: upgrade.from });
}

function writeStamp(root: string, stamp: Stamp): void {
  atomicJson(stampPath(root), stamp);
}

function hasCoreData(root: string): boolean {
  const home = corePath(root);
  return existsSync(home) && readdirSync(home).some((name) => name !== ".engine-bundle");
}

function checkpointRuntimeData(root: string, from: string, to: string): void {
  const checkpoint = join(root, "runtime/checkpoints", `${from}-to-${to}`);
  rmSync(checkpoint, { recursive: true, force: true });
  mkdirSync(checkpoint, { recursive: true, mode: 0o700 });
  cpSync(stampPath(root), join(checkpoint, "compatibility.json"));
  if (!existsSync(corePath(root))) return;
  cpSync(corePath(root), join(checkpoint, "codex"), {
    recursive: true,
    verbatimSymlinks: true,
    mode: constants.COPYFILE_FICLONE,
    filter: isData,
  });
}

/** Removes the copies of earlier versions' data, once nobody goes back to these any more. */
export async function removeOldCheckpoints(root: string, before: number): Promise<void> {
  const folder = join(root, "runtime/checkpoints");
  for (const { name } of await entriesOf(folder)) {
    const path = join(folder, name);
    if (lstatSync(path).mtimeMs < before) await rm(path, { recursive: true, force: true });
  }
}

/** Leaves out what belongs to a running engine: sockets, pipes and the copy that it runs from. */
function isData(path: string): boolean {
  const name = basename(path);
  if (name.endsWith(".sock") || name === "app-server-control" || name === ".engine-bundle") {
    return false;
  }
  try {
    const status = lstatSync(path);
    return !status.isSocket() && !status.isFIFO();
  } catch {
    return false;
  }
}

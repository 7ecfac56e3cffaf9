import {
  chmodSync,
  constants,
  copyFileSync,
  lstatSync,
  mkdirSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import { sha256 } from "@zundra/system/sha256";
import { BridgeError, type MountGrant } from "../../context.ts";
import type { Commit } from "../../worker/commit.ts";
import { isGitFolder } from "../../served-names.ts";
import { isDatabase } from "../../worker/file-reads.ts";
import { inParent } from "../../worker/mount-folders.ts";
import { syncApply } from "../../worker/sync-apply.ts";
import type { CloudContent } from "./cloud-content.ts";
import { byPath, type EntryMap, type FolderEntry, isFile, sameEntry } from "./entries.ts";
import type { LocalContent } from "./local-content.ts";
import { foldersOf, type MergedEntry } from "./merge-folders.ts";

export interface FolderToChange {
  mount: MountGrant;
  commit: Commit;
  staging: string;
  /** Gets a copy of everything that is replaced, and a note of each change. Made when it is needed. */
  backups: string;
  /** Nobody has had anything in the folder yet, so nothing is noted. */
  isNew?: boolean;
}

export interface MergeToApply {
  files: ReadonlyMap<string, MergedEntry>;
  local: EntryMap;
  content: LocalContent;
  cloud: CloudContent;
  /** Each path whose change is there, as soon as it is. */
  applied: (path: string, merged: MergedEntry | undefined) => void;
}

/** Only the kind, hash and target count of what is expected in the folder. */
function expectedEntry(entry: FolderEntry | undefined): ManifestEntry | null {
  if (!entry) return null;
  const { relPath, mode, mtimeMs, size, sha256: hash = "", target = "" } = entry;
  const facts = { relPath, mode, mtimeMs };
  if (isFile(entry)) return { ...facts, tier: "C", size, sha256: hash };
  return entry.tier === "L"
    ? { ...facts, tier: "L", size: 0, target }
    : { ...facts, tier: "D", size: 0 };
}

const kindOf = (entry: FolderEntry) => (isFile(entry) ? "file" : entry.tier);

/** Changes one entry, and keeps what was there. Fails with "conflict" if it isn't `before` any more. */
export function changeEntry(
  { mount, commit, backups, isNew }: FolderToChange,
  path: string,
  { before, after, staged }: { before?: FolderEntry; after?: FolderEntry; staged?: string },
  name = sha256(path),
): void {
  if (isNew && staged !== undefined && after) {
    putNewFile(mount, path, staged, after.mode);
    return;
  }
  if (!isNew && isOpenDatabase(mount, path)) throw new BridgeError("conflict");
  if (!isNew) mkdirSync(backups, { recursive: true, mode: 0o700 });
  const backup = join(
    backups,
    name === "before" || name === "destination" ? name : `${name}.before`,
  );
  const change = { path, before: expectedEntry(before), after: expectedEntry(after) };
  const content = { staged: staged ?? null, backup };
  const isOtherKind = before && after && kindOf(before) !== kindOf(after);
  try {
    syncApply(
      commit,
      mount,
      isOtherKind ? { ...change, after: null, staged: null, backup } : { ...change, ...content },
    );
  } catch (error) {
    // Nothing has changed. On a full disk, a copy of each attempt would take what room is left.
    rmSync(backup, { force: true });
    removeEmptyFolder(backups);
    throw error;
  }
  if (isOtherKind) syncApply(commit, mount, { ...change, before: null, ...content });
  if (isNew) return;
  const kept = JSON.stringify({ path, before: before ?? null, after: after ?? null });
  writeFileSync(`${backup}.json`, kept, { flag: "wx", mode: 0o600 });
}

function removeEmptyFolder(path: string): void {
  try {
    rmdirSync(path);
  } catch {
    // It holds what was changed before.
  }
}

/** In a folder that nobody sees yet, it doesn't matter whether a file is whole at each moment. */
function putNewFile(mount: MountGrant, path: string, staged: string, mode: number): void {
  if (path.split("/").some(isGitFolder)) throw new BridgeError("scope");
  const put = (name: string) => {
    copyFileSync(staged, name, constants.COPYFILE_EXCL);
    chmodSync(name, mode);
  };
  inParent(mount, path, put, { create: true, secrets: true });
}

/** A program's log beside it would be played into whatever takes the database's place. */
function isOpenDatabase(mount: MountGrant, path: string): boolean {
  try {
    return inParent(
      mount,
      path,
      (name) =>
        ["-wal", "-shm", "-journal"].some((end) =>
          lstatSync(name + end, { throwIfNoEntry: false }),
        ) && isDatabase(name),
      { secrets: true },
    );
  } catch {
    return false;
  }
}

const keyOf = (path: string) => path.toLowerCase();

/**
 * Makes the folder what the merge says. Gives whether everything was as expected: what somebody has changed meanwhile
 * stays as it is.
 */
export async function applyMerge(folder: FolderToChange, merge: MergeToApply): Promise<boolean> {
  const { files, local, content, applied } = merge;
  const here = [...local.values()].filter((entry) => content.isHere(entry));
  const hashes = new Map(here.map((entry) => [entry.sha256, entry]));
  let isComplete = true;
  const attempt = (path: string, merged: MergedEntry | undefined, staged?: string) => {
    const [before, after] = [local.get(path), merged?.entry];
    try {
      changeEntry(folder, path, {
        ...(before && { before }),
        ...(after && { after }),
        ...(staged !== undefined && { staged }),
      });
      // What was there can't be copied from there any more.
      if (before && hashes.get(before.sha256) === before) hashes.delete(before.sha256);
      applied(path, merged);
    } catch (error) {
      if (!(error instanceof BridgeError) || error.code !== "conflict") throw error;
      isComplete = false;
    }
  };
  const stageFor = async ({ entry, ...merged }: MergedEntry) =>
    isFile(entry) ? stage(folder, merge, { entry, ...merged }, hashes) : undefined;
  const put = (path: string, merged: MergedEntry, staged: string | undefined) => {
    attempt(path, merged, staged);
    if (staged !== undefined) rmSync(staged, { force: true });
  };

  const removed = [...local.keys()].filter((path) => !files.has(path));
  const gone = new Set(removed.map(keyOf));
  const emptied = new Set(removed.flatMap((path) => [...foldersOf(path)]));
  const emptiedKeys = new Set([...emptied].map(keyOf));
  // What takes the place of something else has to wait until that has gone.
  const isLate = (path: string) =>
    gone.has(keyOf(path)) ||
    emptiedKeys.has(keyOf(path)) ||
    [...foldersOf(path)].some((place) => gone.has(keyOf(place)) && !isFolder(local, place));
  const changed = [...files].filter(([path, { entry }]) => !sameEntry(entry, local.get(path)));
  // Pack by pack, so that each is fetched once.
  changed.sort((a, b) => (packOf(a) < packOf(b) ? -1 : Number(packOf(a) > packOf(b))));

  const late: [string, MergedEntry, string | undefined][] = [];
  for (const [path, merged] of changed) {
    const staged = await stageFor(merged);
    if (isLate(path)) late.push([path, merged, staged]);
    else put(path, merged, staged);
  }
  const held = new Set([...files.keys()].flatMap((path) => [...foldersOf(path)]));
  for (const path of removed) {
    if (isFolder(local, path)) emptied.add(path);
    else attempt(path, undefined);
  }
  for (const path of [...emptied].toSorted((a, b) => b.length - a.length)) {
    const isWanted = held.has(path) || files.get(path)?.entry.tier === "D";
    if (!isWanted) removeIfEmpty(folder.mount, path);
  }
  for (const [path, merged, staged] of late) put(path, merged, staged);
  return isComplete;
}

const packOf = ([, { entry }]: [string, MergedEntry]) =>
  "packSha256" in entry ? String(entry.packSha256) : "";
const isFolder = (entries: EntryMap, path: string) => entries.get(path)?.tier === "D";

async function stage(
  { staging }: FolderToChange,
  { content, cloud }: MergeToApply,
  { entry, from, bytes }: MergedEntry,
  hashes: ReadonlyMap<string | undefined, FolderEntry>,
): Promise<string> {
  if (bytes) {
    const path = join(staging, `${randomUUID()}.blob`);
    writeFileSync(path, bytes, { flag: "wx", mode: 0o600 });
    return path;
  }
  // Much of what comes has only been moved or copied.
  const same = hashes.get(entry.sha256);
  if (same && isFile(same)) return content.stage(same);
  if (from === "local") throw new BridgeError("workspace_changed_during_sync");
  return cloud.stage(entry as ManifestEntry);
}

export function removeIfEmpty(mount: MountGrant, path: string): void {
  try {
    inParent(mount, path, (name) => rmdirSync(name), { secrets: true });
  } catch {
    // Something is in it that stays on this computer.
  }
}

/** What both sides have in common once a part of a merge is done. */
export function withApplied(
  entries: readonly ManifestEntry[],
  cloud: ReadonlyMap<string, ManifestEntry>,
  paths: Iterable<string>,
): ManifestEntry[] {
  const agreed = byPath(entries);
  for (const path of paths) {
    const entry = cloud.get(path);
    if (entry) agreed.set(path, entry);
    else agreed.delete(path);
  }
  return [...agreed.values()];
}

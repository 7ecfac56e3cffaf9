import type { ManifestEntry } from "@zundra/protocol/manifest";
import { sha256 } from "@zundra/system/sha256";
import { type EntryMap, type FolderEntry, isAlike, isFile, sameEntry } from "./entries.ts";
import { mergeTexts } from "./merge-texts.ts";

export type Side = "base" | "local" | "cloud";

/** What a path is to hold. */
export interface MergedEntry {
  entry: FolderEntry;
  /** Where its content comes from; "merged" has bytes of its own. */
  from: "local" | "cloud" | "merged";
  bytes?: Uint8Array;
  /** What the cloud has there, when the texts of both sides were put together. */
  cloud?: ManifestEntry;
  /** Where the file was before one side moved it and the other changed it. */
  formerPath?: string;
}

/** Both sides have changed the same, and nobody but the user can say which counts. */
export interface MergeConflict {
  basePath?: string;
  localPath?: string;
  cloudPath?: string;
}

export interface FoldersToMerge {
  /** What both sides had in common last. */
  base: EntryMap<ManifestEntry>;
  local: EntryMap;
  cloud: EntryMap<ManifestEntry>;
  /** The content of a file; nothing for one that is too large to be merged. */
  read: (entry: FolderEntry, side: Side) => Promise<Uint8Array | undefined>;
}

export interface MergedFolders {
  files: Map<string, MergedEntry>;
  conflicts: MergeConflict[];
}

/**
 * Puts together what two devices have made of a folder since they last agreed. Where only one has changed something,
 * its version counts; where both have, texts are merged line by line. Content is read only then.
 */
export async function mergeFolders(folders: FoldersToMerge): Promise<MergedFolders> {
  const { base, local, cloud } = folders;
  const files = new Map<string, MergedEntry>();
  const conflicts: MergeConflict[] = [];
  const moves = { local: findMoves(base, local), cloud: findMoves(base, cloud) };
  const settled = new Set<string>();

  for (const path of new Set([...base.keys(), ...local.keys(), ...cloud.keys()])) {
    const [before, mine, theirs] = [base.get(path), local.get(path), cloud.get(path)];
    const keep = (side: "local" | "cloud", entry: FolderEntry | undefined) => {
      if (entry && !settled.has(path)) files.set(path, { entry, from: side });
    };
    if (sameEntry(mine, theirs) || sameEntry(theirs, before) || (!theirs && !before)) {
      keep("local", mine);
    } else if (sameEntry(mine, before) || (!mine && !before)) keep("cloud", theirs);
    else if (!mine && !theirs) continue;
    else if (isEmptyFolder(mine) || isEmptyFolder(theirs)) {
      // An empty folder is in nobody's way.
      const other = isEmptyFolder(mine) ? theirs : mine;
      if (other && !isEmptyFolder(other)) keep(other === mine ? "local" : "cloud", other);
      else keep("local", mine);
    } else {
      const moved = before && followMove(path, before, { mine, theirs }, moves, folders);
      if (moved) {
        files.set(moved.path, moved.merged);
        settled.add(moved.path);
        continue;
      }
      const merged = await mergeFile(before, mine, theirs, folders.read);
      if (merged) files.set(path, merged);
      else {
        conflicts.push({
          ...(before && { basePath: path }),
          ...(mine && { localPath: path }),
          ...(theirs && { cloudPath: path }),
        });
      }
    }
  }
  conflicts.push(...replacements(conflicts, files, folders), ...clashes(files, folders));
  return { files, conflicts };
}

const isEmptyFolder = (entry: FolderEntry | undefined) => entry?.tier === "D";

type Moves = ReadonlyMap<string, string>;

/** Files that have another name now, by their former one, as far as their content tells it for sure. */
function findMoves(base: EntryMap, now: EntryMap): Moves {
  const gone = new Map<string, string | null>();
  for (const [path, { sha256, size }] of base) {
    if (now.has(path) || sha256 === undefined || size === 0) continue;
    gone.set(sha256, gone.has(sha256) ? null : path);
  }
  const moves = new Map<string, string>();
  if (gone.size === 0) return moves;
  const taken = new Set<string>();
  for (const [path, { sha256 = "" }] of now) {
    const former = base.has(path) ? undefined : gone.get(sha256);
    if (!former) continue;
    // Two copies: nobody knows which of them it has become.
    if (taken.has(former)) moves.delete(former);
    else moves.set(former, path);
    taken.add(former);
  }
  return moves;
}

/** One side has moved the file and the other has changed it: the change goes to its new place. */
function followMove(
  path: string,
  before: ManifestEntry,
  { mine, theirs }: { mine: FolderEntry | undefined; theirs: ManifestEntry | undefined },
  moves: { local: Moves; cloud: Moves },
  { local, cloud }: FoldersToMerge,
): { path: string; merged: MergedEntry } | undefined {
  const isMineMoved = !mine && theirs !== undefined;
  const target = isMineMoved ? moves.local.get(path) : moves.cloud.get(path);
  const changed = mine ?? theirs;
  const other = isMineMoved ? cloud : local;
  const isFree = target !== undefined && !other.has(target);
  if (!isFree || !changed || !isFile(changed) || !isFile(before) || (mine && theirs))
    return undefined;
  const moved = (isMineMoved ? local : cloud).get(target);
  const mode = moved && moved.mode !== before.mode ? moved.mode : changed.mode;
  return {
    path: target,
    merged: {
      entry: inNewPlace(changed, target, mode),
      from: isMineMoved ? "cloud" : "local",
      formerPath: path,
    },
  };
}

/** What is encrypted stays bound to the path that it was encrypted for. */
function inNewPlace(entry: FolderEntry, relPath: string, mode: number): FolderEntry {
  const bound = "envelopeId" in entry ? { aadPath: entry.relPath, ...entry } : entry;
  return { ...bound, relPath, mode };
}

async function mergeFile(
  before: FolderEntry | undefined,
  mine: FolderEntry | undefined,
  inCloud: ManifestEntry | undefined,
  read: FoldersToMerge["read"],
): Promise<MergedEntry | undefined> {
  const theirs: FolderEntry | undefined = inCloud;
  if (!mine || !theirs || !inCloud) return undefined;
  if (isAlike(mine, theirs)) return { entry: mine, from: "local" };
  if (!isFile(mine) || !isFile(theirs)) return undefined;
  const mode = mine.mode === before?.mode ? theirs.mode : mine.mode;
  if (mine.sha256 === theirs.sha256) return { entry: { ...mine, mode }, from: "local" };
  if (!before || !isFile(before)) return undefined;
  if (mine.sha256 === before.sha256) return { entry: { ...theirs, mode }, from: "cloud" };
  if (theirs.sha256 === before.sha256) return { entry: { ...mine, mode }, from: "local" };

  const bytes = await mergeTexts([
    () => read(before, "base"),
    () => read(mine, "local"),
    () => read(theirs, "cloud"),
  ]);
  if (!bytes) return undefined;
  const { relPath, tier, mtimeMs } = mine;
  return {
    entry: { relPath, tier, mode, mtimeMs, size: bytes.length, sha256: sha256(bytes) },
    from: "merged",
    bytes,
    cloud: inCloud,
  };
}

const keyOf = (path: string) => path.normalize("NFC").toLowerCase();

export function* foldersOf(path: string): Generator<string> {
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    yield path.slice(0, end);
  }
}

/**
 * One side has changed a file, and the other has something else in its place: a folder, or a file whose name differs in
 * its case alone. Each conflict gets what stands there; if that are several files, all but one come back as further
 * conflicts.
 */
function replacements(
  conflicts: readonly MergeConflict[],
  files: ReadonlyMap<string, MergedEntry>,
  { local, cloud }: FoldersToMerge,
): MergeConflict[] {
  const further: MergeConflict[] = [];
  const open = new Map<string, MergeConflict>();
  const below = new Map<string, MergeConflict[]>();
  for (const conflict of conflicts) {
    const path = conflict.localPath ?? conflict.cloudPath;
    if (path === undefined || (conflict.localPath && conflict.cloudPath)) continue;
    open.set(keyOf(path), conflict);
    for (const folder of foldersOf(keyOf(path))) {
      below.set(folder, [...(below.get(folder) ?? []), conflict]);
    }
  }
  if (open.size === 0) return [];
  const original = new Map([...open.values()].map((conflict) => [conflict, { ...conflict }]));
  for (const path of files.keys()) {
    const key = keyOf(path);
    const above = [key, ...foldersOf(key)].flatMap((place) => open.get(place) ?? []);
    for (const conflict of [...above, ...(below.get(key) ?? [])]) {
      const known = original.get(conflict);
      const side = known?.localPath === undefined ? "localPath" : "cloudPath";
      if (!(side === "localPath" ? local : cloud).has(path)) continue;
      if (conflict[side] === undefined) conflict[side] = path;
      else further.push({ ...known, [side]: path });
    }
  }
  return further;
}

/** One side has a file where the other has a folder, or both have names that some systems can't tell apart. */
function clashes(
  files: Map<string, MergedEntry>,
  { base, local, cloud }: FoldersToMerge,
): MergeConflict[] {
  const found: MergeConflict[] = [];
  const paths = new Map<string, string>();
  const add = (one: string, other: string) => {
    const localPath = [one, other].find((path) => local.has(path));
    const cloudPath = [one, other].find((path) => path !== localPath && cloud.has(path));
    found.push({
      ...(base.has(one) && { basePath: one }),
      ...(localPath !== undefined && { localPath }),
      ...(cloudPath !== undefined && { cloudPath }),
    });
  };
  for (const path of files.keys()) {
    const other = paths.get(keyOf(path));
    if (other === undefined) paths.set(keyOf(path), path);
    else add(other, path);
  }
  for (const path of files.keys()) {
    for (const folder of foldersOf(keyOf(path))) {
      const other = paths.get(folder);
      if (other === undefined) continue;
      if (isEmptyFolder(files.get(other)?.entry)) {
        files.delete(other);
        paths.delete(folder);
      } else add(other, path);
    }
  }
  return found;
}

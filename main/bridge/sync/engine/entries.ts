import type { ChunkRef, ManifestEntry } from "@zundra/protocol/manifest";
import { leadsOut } from "@zundra/protocol/paths";
import { BridgeError } from "../../context.ts";

/** What of an entry counts when two are compared: one of a manifest, or one that was just found in the folder. */
export interface FolderEntry {
  relPath: string;
  tier: ManifestEntry["tier"];
  size: number;
  mode: number;
  mtimeMs: number;
  sha256?: string;
  target?: string;
  reason?: string;
  envKeys?: string[] | undefined;
  chunks?: ChunkRef[] | undefined;
}

export type EntryMap<Entry extends FolderEntry = FolderEntry> = ReadonlyMap<string, Entry>;

export const byPath = <Entry extends FolderEntry>(entries: readonly Entry[]): Map<string, Entry> =>
  new Map(entries.map((entry) => [entry.relPath, entry]));

export const isFile = (entry: FolderEntry | undefined): boolean =>
  entry?.tier === "A" || entry?.tier === "C" || entry?.tier === "E";

const keyOf = (path: string) => path.normalize("NFC").toLowerCase();

/** Fails if a link leads out of the folder, also by way of others. Some disks find them in any letter case. */
export function expectLinksInside(entries: Iterable<FolderEntry>): void {
  const links = [...entries].filter(({ tier }) => tier === "L");
  const targets = new Map(links.map(({ relPath, target = "" }) => [keyOf(relPath), target]));
  for (const { relPath, target = "" } of links) {
    if (leadsOut(relPath, target, (path) => targets.get(keyOf(path)))) {
      throw new BridgeError("external_symlink_requires_selection");
    }
  }
}

/** Windows has no such modes. */
const hasModes = process.platform !== "win32";

export function sameEntry(a: FolderEntry | undefined, b: FolderEntry | undefined): boolean {
  if (!a || !b || a.tier !== b.tier || a.size !== b.size) return false;
  if (hasModes && a.mode !== b.mode && a.tier !== "L") return false;
  if (isFile(a)) return a.sha256 === b.sha256;
  if (a.tier === "L") return a.target === b.target;
  if (a.tier !== "S") return true;
  return a.reason === b.reason && (a.envKeys ?? []).join("\n") === (b.envKeys ?? []).join("\n");
}

/** The same for the user: whether a file travels encrypted doesn't matter. */
export const isAlike = (a: FolderEntry | undefined, b: FolderEntry | undefined): boolean =>
  entryIdentity(a) === entryIdentity(b);

/** By this, a later look tells whether an entry is still the one that the user was asked about. */
export function entryIdentity(entry: FolderEntry | undefined): string {
  if (!entry) return "absent";
  const { size, mode, sha256 = null, target = null, tier } = entry;
  return JSON.stringify([isFile(entry) ? "file" : tier, size, mode, sha256, target]);
}

export function fileData(entry: FolderEntry | undefined): { hash: string | null; mode?: number } {
  return entry?.sha256 !== undefined && isFile(entry)
    ? { hash: entry.sha256, mode: entry.mode }
    : { hash: null };
}

/** Whether both folders hold the same, whichever way they were written down. */
export function sameEntries(a: EntryMap, b: EntryMap): boolean {
  if (a.size !== b.size) return false;
  for (const [path, entry] of a) if (!sameEntry(entry, b.get(path))) return false;
  return true;
}

import type { ManifestEntry } from "@zundra/protocol/manifest";
import type { EntryMap } from "./entries.ts";
import { foldersOf } from "./merge-folders.ts";
import type { FolderSnapshot } from "./snapshot.ts";
import type { Agreement } from "./sync-state.ts";

/*
 * Some of a folder can't be looked at today: it is closed to us, or lies on a disk that isn't mounted. Nobody has changed
 * or removed anything there. For the others it is as the cloud has it; here, what they change there waits.
 */

export const isIn = (places: readonly string[], path: string): boolean =>
  places.some((place) => path === place || path.startsWith(`${place}/`));

/** A look at a folder together with what is taken to be where nobody could look. */
export interface FilledSnapshot extends FolderSnapshot {
  /** The paths of which nothing was seen. */
  assumed: ReadonlySet<string>;
}

export function fillUnread(snapshot: FolderSnapshot, cloud: EntryMap): FilledSnapshot {
  const { unread } = snapshot;
  const assumed = new Set<string>();
  if (unread.length === 0) return { ...snapshot, assumed };
  const entries = new Map(snapshot.entries);
  const folders = new Set([...entries.keys()].flatMap((path) => [...foldersOf(path)]));
  for (const [path, entry] of cloud) {
    if (entries.has(path) || !isIn(unread, path)) continue;
    if (folders.has(path)) {
      // Something was put in the place of a missing disk. In an empty folder it is in nobody's way.
      if (entry.tier === "D") continue;
      for (const other of snapshot.entries.keys()) if (isIn([path], other)) entries.delete(other);
    }
    entries.set(path, entry);
    assumed.add(path);
    // Where a disk is missing, its place is an empty folder.
    for (const folder of foldersOf(path)) entries.delete(folder);
  }
  return { ...snapshot, entries, assumed };
}

/** What both sides have in common once the folder is as `entries` say, but for what nobody could look at. */
export function agreedOn(
  entries: readonly ManifestEntry[],
  { unread, disks }: FilledSnapshot,
  former: Agreement | undefined,
): Pick<Agreement, "entries" | "behind" | "disks" | "removing"> {
  const inCloud = new Set(former?.removing?.length ? entries.map(({ relPath }) => relPath) : []);
  const removing = former?.removing?.filter((path) => inCloud.has(path));
  if (unread.length === 0) return { entries: [...entries], disks, removing };
  // Also what was written in the place of a missing disk: the disk still has what there was before.
  const isWaiting = ({ relPath }: ManifestEntry) => isIn(unread, relPath);
  const seen = entries.filter((entry) => !isWaiting(entry));
  const waiting = (former?.entries ?? []).filter(isWaiting);
  return { entries: [...seen, ...waiting], behind: unread, disks, removing };
}

/** Places that can be looked at again, or where another disk is now. */
export function cameBack(
  agreement: Agreement | undefined,
  { unread, disks }: Pick<FolderSnapshot, "unread" | "disks">,
): string[] {
  const former = new Map(agreement?.disks);
  const others = disks.filter(([place, folder]) => (former.get(place) ?? folder) !== folder);
  const places = [...(agreement?.behind ?? []), ...others.map(([place]) => place)];
  return places.filter((place) => !unread.includes(place));
}

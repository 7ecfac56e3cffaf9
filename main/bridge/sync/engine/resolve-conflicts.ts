import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { BridgeError } from "../../context.ts";
import { changeEntry, removeIfEmpty, withApplied } from "./apply-merge.ts";
import type { CloudContent } from "./cloud-content.ts";
import { contentOf, findAgreement, readHead } from "./cloud-head.ts";
import type { SyncedFolder } from "./synced-folder.ts";
import { byPath, entryIdentity, type EntryMap, type FolderEntry, isFile } from "./entries.ts";
import { foldersOf } from "./merge-folders.ts";
import { takeSnapshot } from "./snapshot.ts";
import { fillUnread } from "./unread.ts";

/**
 * Settles conflicts as the user has chosen after seeing them. What was replaced here is kept; what the cloud had stays
 * in its older revisions. The next pass tells the cloud.
 */
export async function resolveConflicts(
  folder: SyncedFolder,
  shown: readonly SyncConflict[],
  choice: "local" | "cloud",
): Promise<void> {
  const { state } = folder;
  const head = await readHead(folder);
  const { manifest } = head;
  if (!manifest) throw new BridgeError("conflict");
  const cloud = byPath(manifest.entries);
  const agreement = (await findAgreement(folder, head)) ?? { base: null, entries: [] };
  const former = byPath(agreement.entries);
  const { disks } = agreement;
  const snapshot = takeSnapshot({ ...folder, known: state.known, former, disks });
  const { entries } = fillUnread(snapshot, cloud);
  state.lastLook = undefined;
  const rows = shown.map((conflict) => {
    const row = cloud.get(conflict.cloudPath ?? conflict.path);
    const localPath = conflict.localPath ?? undefined;
    const disk = localPath === undefined ? undefined : entries.get(localPath);
    const isAsShown =
      entryIdentity(row) === conflict.cloudIdentity &&
      entryIdentity(disk) === conflict.diskIdentity;
    if (!isAsShown) throw new BridgeError("conflict");
    return { path: row?.relPath ?? localPath ?? conflict.path, row, disk };
  });
  if (choice === "cloud")
    await takeFromCloud(folder, rows, entries, contentOf(folder, { ...head, manifest }));
  const paths = shown.flatMap(({ basePath, path, cloudPath, localPath }) => [
    basePath,
    path,
    cloudPath,
    localPath,
  ]);
  const settled = paths.filter((path) => path != null);
  const removed = choice === "local" ? rows.filter(({ disk }) => !disk) : [];
  const removing = [...(agreement.removing ?? []), ...removed.map(({ path }) => path)];
  const agreed = withApplied(agreement.entries, cloud, settled);
  state.agree({ ...agreement, entries: agreed, removing });
}

interface Row {
  /** Where the cloud's version belongs. */
  path: string;
  row: ManifestEntry | undefined;
  disk: FolderEntry | undefined;
}

async function takeFromCloud(
  folder: SyncedFolder,
  rows: readonly Row[],
  entries: EntryMap,
  content: CloudContent,
): Promise<void> {
  const placeOf = () => ({ ...folder, backups: join(folder.backups, randomUUID()) });
  // Several files may be in the way of one, and one in the way of several.
  const wanted = new Map(rows.map((one) => [one.path, one]));
  const inTheWay = new Map(
    rows.flatMap(({ disk }) => (disk && !wanted.has(disk.relPath) ? [[disk.relPath, disk]] : [])),
  );
  expectRoom(wanted, inTheWay, entries);
  const staged = new Map<string, string>();
  try {
    // Whatever can't be fetched leaves the folder as it is.
    for (const { path, row } of wanted.values()) {
      if (row && isFile(row)) staged.set(path, await content.stage(row));
    }
    for (const [path, disk] of inTheWay) {
      changeEntry(placeOf(), path, { before: disk }, "before");
      for (const place of foldersOf(path)) removeIfEmpty(folder.mount, place);
    }
    for (const { path, row } of wanted.values()) {
      const [before, file] = [entries.get(path), staged.get(path)];
      const change = {
        ...(before && { before }),
        ...(row && { after: row }),
        ...(file !== undefined && { staged: file }),
      };
      changeEntry(placeOf(), path, change, before ? "before" : "destination");
    }
  } finally {
    for (const file of staged.values()) rmSync(file, { force: true });
  }
}

/** Fails while something that the user wasn't asked about stands where a file is to be. */
function expectRoom(
  wanted: ReadonlyMap<string, Row>,
  inTheWay: ReadonlyMap<string, FolderEntry>,
  entries: EntryMap,
): void {
  const parents = new Set([...wanted.keys()].flatMap((path) => [...foldersOf(path)]));
  for (const [path, { tier }] of entries) {
    if (wanted.has(path) || inTheWay.has(path)) continue;
    const isBelow = [...foldersOf(path)].some((place) => wanted.get(place)?.row);
    if (isBelow || (parents.has(path) && tier !== "D")) throw new BridgeError("conflict");
  }
}

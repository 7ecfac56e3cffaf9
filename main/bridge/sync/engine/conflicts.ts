import { existsSync } from "node:fs";
import { join } from "node:path";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { BridgeError, type MountGrant } from "../../context.ts";
import { lastingIdentity } from "../../worker/entry-status.ts";
import {
  byPath,
  type EntryMap,
  entryIdentity,
  fileData,
  type FolderEntry,
  isFile,
} from "./entries.ts";
import type { MergeConflict } from "./merge-folders.ts";
import type { Agreement } from "./sync-state.ts";

/** Only the user can say which version counts. */
export class SyncConflictError extends BridgeError {
  readonly conflicts: SyncConflict[];

  constructor(conflicts: SyncConflict[]) {
    super("sync_conflict");
    this.conflicts = conflicts;
  }
}

const at = (entries: EntryMap, path: string | undefined) =>
  path === undefined ? undefined : entries.get(path);
const modeOf = (name: string, mode: number | undefined) => mode !== undefined && { [name]: mode };

/** What the user is shown of a conflict. By its identities, a later answer is known to fit still. */
export function describeConflict(
  { basePath, localPath, cloudPath: theirPath }: MergeConflict,
  { base, local, cloud }: { base: EntryMap; local: EntryMap; cloud: EntryMap },
): SyncConflict {
  const cloudPath = theirPath ?? basePath;
  const [before, disk, after] = [at(base, basePath), at(local, localPath), at(cloud, cloudPath)];
  const [beforeData, diskData, afterData] = [before, disk, after].map(fileData);
  return {
    path: localPath ?? theirPath ?? basePath ?? "",
    ...(basePath !== undefined && { basePath }),
    ...(localPath !== undefined && { localPath }),
    ...(cloudPath !== undefined && { cloudPath }),
    beforeHash: beforeData?.hash ?? null,
    ...modeOf("beforeMode", beforeData?.mode),
    diskHash: diskData?.hash ?? null,
    ...modeOf("diskMode", diskData?.mode),
    afterHash: afterData?.hash ?? null,
    ...modeOf("afterMode", afterData?.mode),
    diskIdentity: entryIdentity(disk),
    cloudIdentity: entryIdentity(after),
  };
}

/** So many files at once have vanished by accident more often than somebody has removed them. */
const manyFiles = 10;

/** Asks before most of a folder goes elsewhere because it is missing here. Moved files aren't missing. */
export function expectMeant(
  mount: MountGrant,
  cloud: readonly FolderEntry[],
  agreement: Agreement | undefined,
  local: EntryMap,
): void {
  const hashes = new Set(Array.from(local.values(), ({ sha256 }) => sha256));
  const files = cloud.filter(isFile);
  const missing = files.filter((entry) => !local.has(entry.relPath) && !hashes.has(entry.sha256));
  // What the user keeps on this computer isn't missing.
  const gone = missing.filter(({ relPath }) => !existsSync(join(mount.root, relPath)));
  // Where nobody knows a disk from another one, it may be another one.
  const many = lastingIdentity(mount.identity).isSure ? manyFiles : 1;
  if (gone.length < many || gone.length * 2 <= files.length) return;
  const meant = new Set(agreement?.removing);
  const sides = { base: byPath(agreement?.entries ?? []), local, cloud: byPath(cloud) };
  const conflicts = gone
    .filter(({ relPath }) => !meant.has(relPath))
    .map(({ relPath }) => describeConflict({ basePath: relPath, cloudPath: relPath }, sides));
  if (conflicts.length > 0) throw new SyncConflictError(conflicts);
}

import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { BridgeError } from "../../context.ts";
import { type EntryMap, entryIdentity, fileData } from "./entries.ts";
import type { MergeConflict } from "./merge-folders.ts";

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

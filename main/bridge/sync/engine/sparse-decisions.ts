import { rmSync } from "node:fs";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { BridgeError, type MountGrant } from "../../context.ts";
import type { Commit } from "../../worker/commit.ts";
import { read } from "../../worker/file-reads.ts";
import { write, writeFromFile, writeSymlink } from "../../worker/file-writes.ts";
import type { CloudContent } from "./cloud-content.ts";
import { fileData, sameEntry } from "./entries.ts";
import { mergeTexts } from "./merge-texts.ts";

const smallFileBytes = 4 * 1024 * 1024;

/** What one path held when both sides agreed last, in the cloud, and on the disk. */
export interface ThreeEntries {
  base: ManifestEntry | undefined;
  cloud: ManifestEntry | undefined;
  disk: ManifestEntry | undefined;
}

/** "accept": both sides have the cloud's entry now. "changed": and the folder was changed for that. */
export type Decision = "accept" | "changed" | "leave" | "conflict";

export interface SparseFolder {
  mount: MountGrant;
  commit: Commit;
  /** Of the cloud's newest revision. */
  content: CloudContent;
}

const isTier = (tier: string, ...entries: (ManifestEntry | undefined)[]) =>
  entries.some((entry) => entry?.tier === tier);

const hasCode = (error: unknown, code: string) =>
  error instanceof BridgeError && error.code === code;

/** Brings one change of the cloud into a folder that is mostly described there, not stored. */
export async function decide(
  folder: SparseFolder,
  path: string,
  entries: ThreeEntries,
): Promise<Decision> {
  const { base, cloud, disk } = entries;
  if ((!base && !cloud) || sameEntry(base, cloud) || sameEntry(cloud, disk)) return "accept";
  if (!cloud && !disk) return "accept";
  if (isTier("S", base, cloud, disk)) return "leave";
  if (cloud?.tier === "L") return disk ? "leave" : makeLink(folder, path, cloud.target);
  const isAsAgreed = base?.tier === "C" && disk?.tier === "C" && base.sha256 === disk.sha256;
  if (cloud?.tier === "C" && (!disk || isAsAgreed)) return takeLarge(folder, path, cloud, disk);
  if (!cloud && isAsAgreed) return removeLarge(folder, path, base.sha256);
  if (isTier("B", base, cloud, disk) || isTier("C", base, cloud)) {
    return disk?.tier === "B" ? "conflict" : "leave";
  }
  return changeSmall(folder, path, entries);
}

function makeLink({ mount }: SparseFolder, path: string, target: string): Decision {
  writeSymlink(mount, { path, target });
  return "changed";
}

async function takeLarge(
  { mount, commit, content }: SparseFolder,
  path: string,
  cloud: Extract<ManifestEntry, { tier: "C" }>,
  disk: ManifestEntry | undefined,
): Promise<Decision> {
  const staged = await content.stage(cloud);
  const { size: expectedSize, sha256: expectedSha, mode } = cloud;
  const expectedPrevSha = disk?.tier === "C" ? disk.sha256 : null;
  try {
    const order = { path, stagedPath: staged, expectedPrevSha, expectedSize, expectedSha, mode };
    writeFromFile(commit, mount, order);
    return "changed";
  } catch (error) {
    if (hasCode(error, "conflict")) return "conflict";
    throw error;
  } finally {
    rmSync(staged, { force: true });
  }
}

function removeLarge(
  { mount, commit }: SparseFolder,
  path: string,
  expectedPrevSha: string,
): Decision {
  const nothing = { stagedPath: null, expectedSize: 0, expectedSha: null };
  try {
    writeFromFile(commit, mount, { path, expectedPrevSha, ...nothing });
    return "changed";
  } catch (error) {
    return hasCode(error, "conflict") ? "conflict" : "leave";
  }
}

async function changeSmall(
  { mount, commit, content }: SparseFolder,
  path: string,
  { base, cloud, disk }: ThreeEntries,
): Promise<Decision> {
  const [after, now] = [cloud, disk].map(fileData);
  const isUntouched = sameEntry(disk, base) || (!disk && !base);
  const put = (bytes: Uint8Array | undefined, mode: number | undefined) => {
    const data = bytes ? Buffer.from(bytes).toString("base64") : null;
    const expected = { expectedHash: now?.hash ?? null, expectedMode: now?.mode };
    write(commit, mount, { path, data, mode, ...expected });
  };
  try {
    if (isUntouched || !after?.hash) {
      if (!isUntouched) return "conflict";
      put(cloud?.tier === "A" ? await content.read(cloud) : undefined, after?.mode);
      return "changed";
    }
    const readSmall = async (entry: ManifestEntry | undefined) =>
      entry?.tier === "A" ? content.read(entry) : undefined;
    const merged = await mergeTexts([
      () => readSmall(base).catch(() => undefined),
      async () =>
        disk?.tier === "A"
          ? Buffer.from(read(mount, { path, offset: 0, length: smallFileBytes }).data, "base64")
          : undefined,
      () => readSmall(cloud),
    ]);
    if (!merged) return "conflict";
    put(merged, cloud?.mode ?? disk?.mode);
    return "changed";
  } catch (error) {
    if (hasCode(error, "conflict")) return "conflict";
    throw error;
  }
}

export function sparseConflict(path: string, { base, cloud, disk }: ThreeEntries): SyncConflict {
  const [before, after, now] = [base, cloud, disk].map(fileData);
  return {
    path,
    beforeHash: before?.hash ?? null,
    diskHash: now?.hash ?? null,
    afterHash: after?.hash ?? null,
    ...(before?.mode !== undefined && { beforeMode: before.mode }),
    ...(now?.mode !== undefined && { diskMode: now.mode }),
    ...(after?.mode !== undefined && { afterMode: after.mode }),
  };
}

import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  casManifest,
  type CasManifest,
  type ManifestEntry,
  ManifestUploadPlan,
} from "@zundra/protocol/manifest";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { BridgeError } from "../../context.ts";
import { write } from "../../worker/file-writes.ts";
import { scanDetailed, type ScanResult } from "../../worker/scan.ts";
import { type CloudHead, contentOf, readHead, workspacePath } from "./cloud-head.ts";
import type { PassResult } from "./cloud-pass.ts";
import type { SyncedFolder } from "./synced-folder.ts";
import { SyncConflictError } from "./conflicts.ts";
import { byPath, type EntryMap, fileData, sameEntries } from "./entries.ts";
import { gitStateIdentity } from "./git-history.ts";
import { LocalContent } from "./local-content.ts";
import { type ObjectPlace, packSmallFiles } from "./prepare-manifest.ts";
import { decide, sparseConflict } from "./sparse-decisions.ts";
import { sendFrom, type Uploaded } from "./upload-source.ts";

const uploadsAtOnce = 4;
const isStored = (status: number) => status === 412 || (status >= 200 && status < 300);

export interface SparsePass {
  isUnchanged: boolean;
  hasConflicts: boolean;
  /** The branch that the service was told of last. */
  branch: string | null | undefined;
}

/**
 * Keeps a folder of an older kind in step. It stays the source of its workspace: secrets and most large files are only
 * described there. What the cloud has changed comes path by path.
 */
export async function syncSparseFolder(
  folder: SyncedFolder,
  { isUnchanged, hasConflicts, branch }: SparsePass,
): Promise<PassResult> {
  const { state } = folder;
  const head = await readHead(folder);
  const agreement = state.agreement ?? { base: folder.base, entries: await entriesAt(folder) };
  const isAtHead = head.revision === agreement.base;
  const nothingNew = { base: agreement.base, entries: agreement.entries.length, leftOut: [] };
  if (isUnchanged && isAtHead && !hasConflicts) return nothingNew;

  const cloud = byPath(head.manifest?.entries ?? []);
  const look = () => scan(folder, [agreement.entries, [...cloud.values()]]);
  let found = look();
  const resultOf = (base: string | null, uploaded?: Uploaded): PassResult => ({
    base,
    entries: found.entries.length,
    gitState: found.gitState,
    leftOut: [],
    ...(found.truncation && { truncation: found.truncation }),
    ...(uploaded && { uploaded }),
  });

  if (!isAtHead && head.manifest) {
    const theirs = head.manifest.gitState?.branch;
    const own = found.gitState?.branch;
    const hasSwitched = agreement.base !== null && branch && theirs === branch && own !== branch;
    if (hasSwitched && own) {
      // What was changed on the branch that was left never comes over the present one.
      const branchOverlays = { ...agreement.branchOverlays, [branch]: head.revision ?? "" };
      state.agree({ base: head.revision, entries: found.entries, branchOverlays });
      return resultOf(head.revision);
    }
    const taken = await takeChanges(folder, { ...head, manifest: head.manifest }, agreement, found);
    state.agree({ ...agreement, entries: taken.entries });
    if (taken.conflicts.length > 0) throw new SyncConflictError(taken.conflicts);
    if (taken.hasChanged) found = look();
  }

  const known = byPath(state.agreement?.entries ?? agreement.entries);
  const others = [...cloud.values()].filter(isDescribedElsewhere(byPath(found.entries), known));
  const entries = [...found.entries, ...others];
  const gitIdentity = gitStateIdentity(found.gitState);
  const isGitNews =
    gitIdentity !== gitStateIdentity(head.manifest?.gitState) &&
    gitIdentity !== agreement.gitIdentity;
  const agree = (base: string | null, all: readonly ManifestEntry[]) => {
    const own = all.filter((entry) => !others.some(({ relPath }) => relPath === entry.relPath));
    state.agree({ ...agreement, base, entries: own, gitIdentity });
  };
  if (head.manifest && !isGitNews && sameEntries(byPath(entries), cloud)) {
    agree(head.revision, head.manifest.entries);
    return resultOf(head.revision);
  }
  const proposed = await proposeScan(folder, head, { ...found, entries });
  agree(proposed.revision, proposed.entries);
  return resultOf(proposed.revision, proposed.uploaded);
}

/** Another device's secrets and large files, of which nobody else has more than their names. */
const isDescribedElsewhere =
  (disk: EntryMap, agreed: EntryMap) =>
  ({ relPath, tier }: ManifestEntry): boolean =>
    (tier === "S" || tier === "B") && !disk.has(relPath) && !agreed.has(relPath);

/** What the registry of an older program knew only by its revision. */
async function entriesAt(folder: SyncedFolder): Promise<ManifestEntry[]> {
  if (folder.base === null) return [];
  return (await readHead(folder, folder.base)).manifest?.entries ?? [];
}

/** Large files whose content the cloud has are known by their hashes; a later list counts more. */
function knownTierCMap(lists: readonly (readonly ManifestEntry[])[]) {
  const known: Record<string, { size: number; sha256: string }> = {};
  for (const entry of lists.flat()) {
    if (entry.tier === "C") known[entry.relPath] = { size: entry.size, sha256: entry.sha256 };
  }
  return known;
}

const scan = ({ mount }: SyncedFolder, lists: readonly (readonly ManifestEntry[])[]): ScanResult =>
  scanDetailed(mount, { remember: true, priorTierC: knownTierCMap(lists) });

interface TakenChanges {
  entries: ManifestEntry[];
  conflicts: SyncConflict[];
  hasChanged: boolean;
}

async function takeChanges(
  folder: SyncedFolder,
  head: CloudHead & { manifest: CasManifest },
  { entries }: { entries: readonly ManifestEntry[] },
  found: ScanResult,
): Promise<TakenChanges> {
  const cloud = byPath(head.manifest.entries);
  const disk = byPath(found.entries);
  const agreed = byPath(entries);
  const conflicts: SyncConflict[] = [];
  let hasChanged = false;
  const content = contentOf(folder, head);
  for (const path of new Set([...agreed.keys(), ...cloud.keys()])) {
    const three = { base: agreed.get(path), cloud: cloud.get(path), disk: disk.get(path) };
    const decision = await decide({ ...folder, content }, path, three);
    hasChanged ||= decision === "changed";
    if (decision === "conflict") conflicts.push(sparseConflict(path, three));
    if (decision !== "accept" && decision !== "changed") continue;
    if (three.cloud) agreed.set(path, three.cloud);
    else agreed.delete(path);
  }
  return { entries: [...agreed.values()], conflicts, hasChanged };
}

async function proposeScan(folder: SyncedFolder, head: CloudHead, found: ScanResult) {
  const { mount, staging, service, workspaceId } = folder;
  const raw = casManifest.parse({
    workspaceId,
    baseRevision: head.revision,
    entries: found.entries,
    ...(found.gitState && { gitState: found.gitState }),
  });
  const entries = new Map(raw.entries.map((entry) => [entry.relPath, entry]));
  const content = new LocalContent(mount, staging, {
    entries,
    known: new Map(),
    copies: new Map(),
  });
  const objects = new Map<string, ObjectPlace>();
  for (const [hash, data] of Object.entries(found.headBlobs)) {
    const staged = join(staging, `${randomUUID()}.blob`);
    writeFileSync(staged, Buffer.from(data, "base64"), { flag: "wx", mode: 0o600 });
    objects.set(hash, { staged, offset: 0 });
  }
  for (const entry of raw.entries) {
    if (entry.tier !== "A" && entry.tier !== "C") continue;
    const { sha256, size } = entry;
    if (!objects.has(sha256)) objects.set(sha256, { entry, part: { sha256, size, offset: 0 } });
  }
  let document = raw;
  if (head.hasPacks) {
    const packs = packSmallFiles(raw.entries, head.manifest, { content, staging }, objects);
    document = { ...raw, ...(packs.length > 0 && { packs }) };
  }

  const path = workspacePath(folder);
  const query = head.hasPacks ? "?packs=1" : "";
  const plan = ManifestUploadPlan.parse(
    await service.api(`${path}/manifest${query}`, "POST", document),
  );
  const send = sendFrom(service, objects, content);
  const uploaded = { requests: plan.uploads.length, bytes: 0 };
  for (let at = 0; at < plan.uploads.length; at += uploadsAtOnce) {
    const group = plan.uploads.slice(at, at + uploadsAtOnce);
    const statuses = await Promise.all(group.map(send));
    if (!statuses.every(isStored)) throw new BridgeError("workspace_upload_failed");
    uploaded.bytes += group.reduce((sum, { size }) => sum + size, 0);
  }
  const { revision } = plan;
  const body = { revision, ...(head.hasPacks && { manifest: document }) };
  await service.api(`${path}/manifest/commit${query}`, "POST", body);
  return { revision, entries: document.entries, uploaded };
}

/** Settles conflicts of such a folder. Only small files can be taken from the cloud. */
export async function resolveSparseConflicts(
  folder: SyncedFolder,
  shown: readonly SyncConflict[],
  choice: "local" | "cloud",
): Promise<void> {
  const { mount, commit, state } = folder;
  const head = await readHead(folder);
  if (!head.manifest) throw new BridgeError("conflict");
  const cloud = byPath(head.manifest.entries);
  const agreement = state.agreement ?? { base: folder.base, entries: [] };
  const disk = byPath(scan(folder, [agreement.entries, head.manifest.entries]).entries);
  const content = contentOf(folder, { ...head, manifest: head.manifest });
  const agreed = byPath(agreement.entries);
  for (const { path, afterHash, afterMode, diskHash, diskMode } of shown) {
    const theirs = cloud.get(path);
    const [after, now] = [theirs, disk.get(path)].map(fileData);
    const isAsShown =
      after?.hash === afterHash &&
      after?.mode === afterMode &&
      now?.hash === diskHash &&
      now?.mode === diskMode;
    if (!isAsShown) throw new BridgeError("conflict");
    if (choice === "cloud") {
      if (theirs && theirs.tier !== "A") throw new BridgeError("source_device_required");
      const data = theirs ? (await content.read(theirs)).toString("base64") : null;
      const expected = { expectedHash: now?.hash ?? null, expectedMode: now?.mode };
      write(commit, mount, { path, data, mode: theirs?.mode, ...expected });
    }
    if (theirs) agreed.set(path, theirs);
    else agreed.delete(path);
  }
  state.agree({ ...agreement, entries: [...agreed.values()] });
}

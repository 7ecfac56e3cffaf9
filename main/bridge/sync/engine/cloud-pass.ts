import { existsSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import {
  type CasManifest,
  type ManifestEntry,
  ManifestUploadPlan,
} from "@zundra/protocol/manifest";
import { BridgeError, type MountGrant } from "../../context.ts";
import { inRoot } from "../../worker/mount-folders.ts";
import type { Truncation } from "../../worker/scan.ts";
import { applyMerge, withApplied } from "./apply-merge.ts";
import type { CloudContent } from "./cloud-content.ts";
import {
  type CloudHead,
  contentOf,
  findAgreement,
  nothingIfMissing,
  readHead,
  workspacePath,
} from "./cloud-head.ts";
import { describeConflict, expectMeant, SyncConflictError } from "./conflicts.ts";
import { byPath, type EntryMap, type FolderEntry, sameEntries, sameEntry } from "./entries.ts";
import { storeKeysAt } from "./envelopes.ts";
import { describeHistory, gitStateIdentity, historyOf, prepareToFollow } from "./git-history.ts";
import { GitRepository, type History, historyIdentity } from "./git-repository.ts";
import { LocalContent } from "./local-content.ts";
import { type MergedFolders, mergeFolders, type Side } from "./merge-folders.ts";
import { prepareManifest } from "./prepare-manifest.ts";
import { type FolderSnapshot, takeSnapshot } from "./snapshot.ts";
import { JsonText } from "./sync-service.ts";
import type { Agreement, SyncState } from "./sync-state.ts";
import { agreedOn, cameBack, type FilledSnapshot, fillUnread, isIn } from "./unread.ts";
import { sendFrom, type Uploaded, uploadCloudSource } from "./upload-source.ts";
import type { SyncedFolder } from "./synced-folder.ts";

/** A folder that keeps changing is looked at so often before the next occasion. */
const mostLooks = 5;
const mergedBytes = 4 * 1024 * 1024;
/** So long nothing more may vanish before others hear of what has. */
const stillMs = 250;

export interface PassResult {
  base: string | null;
  entries: number;
  gitState?: CasManifest["gitState"];
  uploaded?: Uploaded;
  /** What couldn't be taken along; missing where nobody has looked. */
  leftOut?: string[];
  /** The user's rules for what stays on this computer couldn't be used. */
  hasUnusedRules?: boolean | undefined;
  /** Places in the folder whose disks aren't there. */
  missingDisks?: string[];
  /** What was too much of a folder that is mostly described. */
  truncation?: Truncation;
}

/** Fetches what others have changed, then sends what this device has. `isUnchanged`: nothing here has since. */
export async function syncCloudFolder(
  folder: SyncedFolder,
  { isUnchanged = false } = {},
): Promise<PassResult> {
  for (let look = 1; look <= mostLooks; look += 1) {
    const result = await syncOnce(folder, { isFirst: look === 1, isUnchanged });
    if (result) return result;
  }
  throw new BridgeError("workspace_changed_during_sync");
}

/** The newest revision as far as this device knows, if it has all of it. */
function headInHand({ head, agreement }: SyncState): CloudHead | undefined {
  if (!head || head.revision !== agreement?.base) return undefined;
  return { ...head, packUrls: {}, hasPacks: true };
}

/** Nothing when the folder or the cloud is another one by now. */
async function syncOnce(
  folder: SyncedFolder,
  { isFirst, isUnchanged }: { isFirst: boolean; isUnchanged: boolean },
): Promise<PassResult | undefined> {
  const { state } = folder;
  const isAsSeen = isFirst && isUnchanged;
  // What has changed here goes up without a question: the service refuses it if somebody was quicker.
  const inHand = isFirst && !isUnchanged ? headInHand(state) : undefined;
  let head = inHand ?? (await readHead(folder));
  let agreement = await findAgreement(folder, head);
  if (isAsSeen && agreement !== undefined && agreement.base === head.revision) {
    return { base: agreement.base, entries: agreement.entries.length };
  }
  const look = (isAsSeen && state.lastLook) || lookThrough(folder, agreement);
  const fill = () => fillUnread(look, byPath(head.manifest?.entries ?? []));
  let snapshot = fill();
  const history = historyOf(folder.mount);
  const hasMore = cameBack(agreement, look).length > 0;
  if (inHand && (hasMore || isSame(snapshot, history, inHand))) {
    head = await readHead(folder);
    agreement = await findAgreement(folder, head);
    snapshot = fill();
  }
  const { manifest } = head;
  const isAtHead = agreement !== undefined && agreement.base === head.revision && !hasMore;
  const result = {
    entries: snapshot.entries.size,
    gitState: manifest?.gitState,
    ...aboutLook(look),
  };
  if (manifest && isSame(snapshot, history, head)) {
    // Whatever each of them did, it has come to the same: there is nothing to tell the others.
    const isKnown = isAtHead && String(agreement?.disks ?? []) === String(look.disks);
    const agreed = agreedOn(manifest.entries, snapshot, agreement);
    if (!isKnown) state.agree({ base: head.revision, ...agreed, history });
    return { ...result, base: head.revision };
  }
  try {
    if (!manifest || isAtHead) return await propose(folder, head, agreement, snapshot);
    const isAll = await bringHome(folder, { ...head, manifest }, agreement, snapshot);
    return isAll ? { ...result, base: head.revision } : undefined;
  } catch (error) {
    const code = error instanceof BridgeError ? error.code : undefined;
    // Somebody was quicker, here or elsewhere.
    const isOld = code === "revision_conflict" || code === "workspace_changed_during_sync";
    if (isOld) return undefined;
    throw error;
  }
}

const aboutLook = ({ leftOut, hasUnusedRules, unread, disks }: FolderSnapshot) => ({
  leftOut,
  hasUnusedRules,
  missingDisks: disks.map(([place]) => place).filter((place) => unread.includes(place)),
});

function lookThrough(folder: SyncedFolder, agreement: Agreement | undefined): FolderSnapshot {
  const { state } = folder;
  const former = byPath(agreement?.entries ?? []);
  const snapshot = takeSnapshot({
    ...folder,
    known: state.known,
    former,
    disks: agreement?.disks,
  });
  state.remember(snapshot.known);
  // The copies of databases are gone after this pass.
  state.lastLook = { ...snapshot, copies: new Map() };
  return snapshot;
}

/** Whether the folder and its repository are what a revision says. */
const isSame = (
  snapshot: FolderSnapshot,
  history: History | undefined,
  { manifest }: CloudHead,
): boolean =>
  manifest !== undefined &&
  sameEntries(snapshot.entries, byPath(manifest.entries)) &&
  (!history || historyIdentity(history) === gitStateIdentity(manifest.gitState));

interface Comparison {
  merged: MergedFolders;
  base: EntryMap;
  local: EntryMap;
  cloud: EntryMap;
}

/** Lists what only the user can settle. Nothing has changed then, on no side. */
function expectNoConflict({ merged, ...sides }: Comparison, { inUse }: FolderSnapshot): void {
  const conflicts = [...merged.conflicts];
  for (const path of inUse) {
    if (sameEntry(merged.files.get(path)?.entry, sides.local.get(path))) continue;
    const isListed = conflicts.some(({ localPath }) => localPath === path);
    if (!isListed) conflicts.push({ basePath: path, localPath: path, cloudPath: path });
  }
  if (conflicts.length === 0) return;
  throw new SyncConflictError(conflicts.map((conflict) => describeConflict(conflict, sides)));
}

/** Brings what others have changed into the folder. Gives whether it holds nothing else then. */
async function bringHome(
  folder: SyncedFolder,
  head: CloudHead & { manifest: CasManifest },
  agreement: Agreement | undefined,
  snapshot: FilledSnapshot,
): Promise<boolean> {
  const { mount, state, staging } = folder;
  const { manifest } = head;
  state.lastLook = undefined;
  const hasPast = agreement && (agreement.base ?? agreement.gitBaseline) != null;
  const isUnrelated = !hasPast && !agreement?.isAnew && !agreement?.entries.length;
  if (isUnrelated && manifest.entries.length > 0) {
    throw new BridgeError("unrelated_folder_requires_new_clone");
  }
  const common: Agreement = agreement ?? { base: null, entries: [] };
  const cloud = contentOf(folder, head);
  const content = new LocalContent(mount, staging, snapshot);
  const theirs = byPath(manifest.entries);
  const base = withFinishedMerges(byPath(common.entries), common, snapshot.entries);
  // What was added while a disk was away lies below its place, and the disk itself lacks it.
  const back = cameBack(agreement, snapshot);
  for (const path of base.keys()) {
    if (!snapshot.entries.has(path) && isIn(back, path)) base.delete(path);
  }
  const follow = await prepareToFollow(mount, common.history, manifest, cloud);
  const readBase = baseReader(folder, common, cloud, manifest);
  const read = async (entry: FolderEntry, side: Side) => {
    if (entry.size > mergedBytes) return undefined;
    if (side === "local") return content.readWhole(entry);
    const known = side === "cloud" ? theirs.get(entry.relPath) : base.get(entry.relPath);
    if (!known) return undefined;
    // Without the text that both began with, only the user can say what counts.
    return side === "cloud" ? cloud.read(known) : readBase(known).catch(nothingIfMissing);
  };
  const merged = await mergeFolders({ base, local: snapshot.entries, cloud: theirs, read });
  expectNoConflict({ merged, base, local: snapshot.entries, cloud: theirs }, snapshot);

  const merging = [...merged.files.values()].flatMap(({ entry, cloud: other }) =>
    other && entry.sha256 ? { sha256: entry.sha256, cloud: other } : [],
  );
  if (merging.length > 0) state.agree({ ...common, merging });
  const done: string[] = [];
  let isComplete = false;
  try {
    isComplete = await applyMerge(
      { ...folder, backups: join(folder.backups, new Date().toISOString().replace(/[:.]/g, "-")) },
      {
        files: merged.files,
        local: snapshot.entries,
        content,
        cloud,
        applied: (path, change) => {
          done.push(path, ...(change?.formerPath === undefined ? [] : [change.formerPath]));
        },
      },
    );
  } finally {
    if (!isComplete && done.length > 0) {
      state.agree({ ...common, entries: withApplied([...base.values()], theirs, done) });
    }
  }
  if (!isComplete) return false;
  follow?.();
  const history = historyOf(mount);
  const agreed = agreedOn(manifest.entries, snapshot, common);
  state.agree({ base: head.revision, ...agreed, history });
  const isSameHistory =
    !history || historyIdentity(history) === gitStateIdentity(manifest.gitState);
  const now = new Map(Array.from(merged.files, ([path, { entry }]) => [path, entry]));
  return isSameHistory && sameEntries(now, theirs);
}

/** Texts that were put together before the program was killed hold what the cloud had already. */
function withFinishedMerges(
  base: Map<string, ManifestEntry>,
  { merging = [] }: Agreement,
  local: EntryMap,
): Map<string, ManifestEntry> {
  for (const { sha256, cloud } of merging) {
    if (local.get(cloud.relPath)?.sha256 === sha256) base.set(cloud.relPath, cloud);
  }
  return base;
}

/** What a file held when both sides agreed last: the cloud still has it, or the folder's own repository. */
function baseReader(
  folder: SyncedFolder,
  { base, gitBaseline }: Agreement,
  cloud: CloudContent,
  manifest: CasManifest,
): (entry: ManifestEntry) => Promise<Buffer> {
  const packs = new Set(manifest.packs?.map(({ sha256 }) => sha256));
  const inCloud = byPath(manifest.entries);
  let archived: Promise<CloudContent> | undefined;
  const openArchive = async () => {
    const head = base === null ? undefined : await readHead(folder, base);
    return head?.manifest ? contentOf(folder, { ...head, manifest: head.manifest }) : cloud;
  };
  return async (entry) => {
    const isTaken = sameEntry(entry, inCloud.get(entry.relPath));
    if (gitBaseline !== undefined && !isTaken) {
      return new GitRepository(folder.mount).readFile(gitBaseline, entry);
    }
    const isInHead = entry.tier !== "A" || !entry.packSha256 || packs.has(entry.packSha256);
    return (isInHead ? cloud : await (archived ??= openArchive())).read(entry);
  };
}

/** While somebody deletes the whole folder, it looks as if only some of its files had been removed. */
async function expectStill(mount: MountGrant, { entries }: FolderSnapshot): Promise<void> {
  const paths = [...entries.keys()];
  const count = () => inRoot(mount, () => paths.filter((path) => existsSync(path)).length);
  const before = count();
  await sleep(stillMs);
  if (count() !== before) throw new BridgeError("workspace_changed_during_sync");
}

/** Makes the folder as it is here the cloud's next revision. */
async function propose(
  folder: SyncedFolder,
  head: CloudHead,
  agreement: Agreement | undefined,
  snapshot: FilledSnapshot,
): Promise<PassResult> {
  const { mount, workspaceId, staging, state, service } = folder;
  const known = head.manifest?.entries ?? [];
  expectMeant(mount, known, agreement, snapshot.entries);
  const isWhole = known.every(({ relPath }) => snapshot.entries.has(relPath));
  if (!isWhole) await expectStill(mount, snapshot);
  const path = workspacePath(folder);
  const content = new LocalContent(mount, staging, snapshot);
  const storeKey = storeKeysAt(service, path);
  const history = historyOf(mount);
  const prepare = async (previous: CasManifest | undefined) => {
    const described = await describeHistory(mount, history, previous, {
      staging,
      storeKey,
      workspaceId,
    });
    return prepareManifest({
      workspaceId,
      baseRevision: head.revision,
      entries: snapshot.entries,
      gitState: described.gitState,
      gitObjects: described.objects,
      previous,
      content,
      staging,
      storeKey,
    });
  };
  const plan = async (text: string) =>
    ManifestUploadPlan.parse(
      await service.api(`${path}/manifest?packs=1`, "POST", new JsonText(text)),
    );

  let prepared = await prepare(head.manifest);
  let text = JSON.stringify(prepared.document);
  let first = await plan(text);
  if (first.missingHashes.some((hash) => !prepared.objects.has(hash))) {
    // The service has forgotten what it had: everything goes up anew.
    prepared = await prepare(undefined);
    text = JSON.stringify(prepared.document);
    first = await plan(text);
  }
  const { document, objects } = prepared;
  const send = sendFrom(service, objects, content);
  const uploaded = await uploadCloudSource(first, () => plan(text), send, service.now);
  const { revision } = first;
  state.propose(revision);
  const body = new JsonText(`{"revision":${JSON.stringify(revision)},"manifest":${text}}`);
  await service.api(`${path}/manifest/commit?packs=1`, "POST", body);
  state.agree({ base: revision, ...agreedOn(document.entries, snapshot, agreement), history });
  state.head = { revision, manifest: document };
  return {
    base: revision,
    entries: document.entries.length,
    gitState: document.gitState,
    uploaded,
    ...aboutLook(snapshot),
  };
}

import { randomUUID } from "node:crypto";
import { closeSync, lstatSync, openSync, readSync, rmSync } from "node:fs";
import { join } from "node:path";
import { parseAddress } from "@zundra/protocol/addresses";
import type { CasManifest, GitState, ManifestEntry } from "@zundra/protocol/manifest";
import { BridgeError, type MountGrant } from "../../context.ts";
import { inspectGitRepository } from "../../worker/git-inspection.ts";
import { inRoot } from "../../worker/mount-folders.ts";
import type { CloudContent } from "./cloud-content.ts";
import { seal, type StoreKey } from "./envelopes.ts";
import { ContentMeter, readInPieces } from "./file-content.ts";
import { GitRepository, type History, historyIdentity, readRefs } from "./git-repository.ts";
import type { ObjectPlace } from "./prepare-manifest.ts";

export const bundlePath = ".git.bundle";
/** Where the cloud's branches are found when they can't be put together with those of this device. */
const cloudRefs = "refs/remotes/zundra/";
const removedRefs = "refs/zundra/removed/";
const stagedRefs = "refs/zundra/staged/";

export const gitStateIdentity = (state: GitState | null | undefined): string =>
  state ? (state.stateSha256 ?? JSON.stringify([state.branch, state.headCommit])) : "";

/** What is in the repository of a folder; nothing without one, or where its past isn't here. */
export function historyOf(mount: MountGrant): History | undefined {
  const repository = new GitRepository(mount);
  return repository.exists && repository.isWhole ? repository.readHistory() : undefined;
}

export interface DescribedHistory {
  gitState: GitState | undefined;
  objects: Map<string, ObjectPlace>;
}

/** Writes the repository down for others. Its history goes up only when a branch or tag has moved. */
export async function describeHistory(
  mount: MountGrant,
  history: History | undefined,
  previous: CasManifest | undefined,
  { staging, storeKey, workspaceId }: { staging: string; storeKey: StoreKey; workspaceId: string },
): Promise<DescribedHistory> {
  const objects = new Map<string, ObjectPlace>();
  // A device without a repository leaves that of the others alone.
  if (!history) return { gitState: previous?.gitState, objects };
  const stateSha256 = historyIdentity(history);
  if (previous?.gitState?.stateSha256 === stateSha256) {
    return { gitState: previous.gitState, objects };
  }
  const seen = inRoot(mount, () => inspectGitRepository(mount.root)).state;
  const { headBaseBlobs: _, ...about } = seen ?? { branch: null, headCommit: null };
  const { branch, head: headCommit } = history;
  const gitState: GitState = { ...about, branch, headCommit, stateSha256 };
  if (!headCommit && Object.keys(history.refs).length === 0) return { gitState, objects };

  const bundle = join(staging, `${randomUUID()}.bundle`);
  const wanted = ["--branches", "--tags", ...(headCommit ? ["HEAD"] : [])];
  try {
    new GitRepository(mount).run("bundle", "create", "--quiet", bundle, ...wanted);
    const meter = new ContentMeter();
    const status = lstatSync(bundle);
    readInPieces(bundle, status, (bytes) => meter.add(bytes));
    const { sha256, size } = meter.finish();
    const read = (take: (bytes: Buffer) => void) => readInPieces(bundle, status, take);
    const { file, ...envelope } = await seal(
      read,
      { workspaceId, path: bundlePath },
      staging,
      storeKey,
    );
    const parts = envelope.chunks ?? [{ sha256: envelope.ciphertextSha256, offset: 0 }];
    for (const part of parts) objects.set(part.sha256, { staged: file, offset: part.offset });
    return { gitState: { ...gitState, bundle: { sha256, size, ...envelope } }, objects };
  } finally {
    rmSync(bundle, { force: true });
  }
}

/** The history that a revision brings, in a private file; nothing for one without. */
async function stageBundle(
  { gitState }: CasManifest,
  content: CloudContent,
): Promise<string | undefined> {
  const bundle = gitState?.bundle;
  if (!bundle) return undefined;
  const { envelopeId, ciphertextSha256, ciphertextSize, sha256, size, chunks } = bundle;
  const facts = { relPath: bundlePath, mode: 0o600, mtimeMs: 0, size, sha256 };
  const entry: ManifestEntry =
    envelopeId && ciphertextSha256 && ciphertextSize
      ? { ...facts, tier: "E", envelopeId, ciphertextSha256, ciphertextSize, chunks }
      : { ...facts, tier: "C", chunks };
  return content.stage(entry);
}

/** Makes the repository that a revision brings, in a folder that has its files already. */
export async function restoreHistory(
  mount: MountGrant,
  manifest: CasManifest,
  content: CloudContent,
): Promise<void> {
  const { gitState } = manifest;
  const bundle = await stageBundle(manifest, content);
  if (!gitState || bundle === undefined) return;
  const { branch, headCommit } = gitState;
  if (branch === null && headCommit === null) throw new BridgeError("invalid_git_snapshot");
  const repository = new GitRepository(mount);
  try {
    repository.run("init", "--quiet", "--template=", `--object-format=${objectFormatOf(bundle)}`);
    repository.run("bundle", "verify", "--quiet", bundle);
    const refs = readRefs(repository.run("bundle", "unbundle", bundle));
    const nothing = { refs: {}, branch: null, head: null };
    moveTo(repository, nothing, { refs, branch, head: headCommit });
  } finally {
    rmSync(bundle, { force: true });
  }
  const remote = gitState.remoteUrl && parseAddress(gitState.remoteUrl);
  if (!remote) return;
  const { protocol, username, password, hash } = remote;
  if (protocol === "https:" && !username && !password && !hash) {
    repository.run("remote", "add", "origin", remote.href);
  }
}

/** Which kind of hashes the commits in a bundle have; its first lines tell it. */
function objectFormatOf(bundle: string): "sha1" | "sha256" {
  const start = Buffer.alloc(1024);
  const file = openSync(bundle, "r");
  try {
    readSync(file, start);
  } finally {
    closeSync(file);
  }
  return start.toString("latin1").includes("@object-format=sha256\n") ? "sha256" : "sha1";
}

/**
 * Takes over what others have committed. Fails with "git_sync_conflict" where both sides have gone on by themselves;
 * the cloud's branches are then in the repository too, so that the user can merge them. The function that comes back
 * moves the branches, once the files are there.
 */
export async function prepareToFollow(
  mount: MountGrant,
  agreed: History | undefined,
  manifest: CasManifest,
  content: CloudContent,
): Promise<(() => void) | undefined> {
  const own = historyOf(mount);
  const { gitState } = manifest;
  if (!own || !gitState?.bundle) return undefined;
  const identity = gitStateIdentity(gitState);
  const isKnown = agreed !== undefined && identity === historyIdentity(agreed);
  if (isKnown || identity === historyIdentity(own)) return undefined;

  const repository = new GitRepository(mount);
  const bundle = await stageBundle(manifest, content);
  if (bundle === undefined) return undefined;
  let refs: Record<string, string>;
  try {
    refs = readRefs(repository.run("bundle", "unbundle", bundle));
  } finally {
    rmSync(bundle, { force: true });
  }
  const theirs: History = { refs, branch: gitState.branch, head: gitState.headCommit };
  const merged = mergeHistories(repository, agreed, own, theirs);
  const isOpen = () => {
    const elsewhere = repository.openElsewhere;
    const moved = Object.keys(own.refs).filter((ref) => merged?.refs[ref] !== own.refs[ref]);
    return moved.some((ref) => elsewhere.has(ref));
  };
  if (!merged || isBusy(mount) || isOpen()) {
    offerBranches(repository, theirs);
    throw new BridgeError("git_sync_conflict");
  }
  return () => moveTo(repository, own, merged);
}

function mergeHistories(
  repository: GitRepository,
  agreed: History | undefined,
  own: History,
  theirs: History,
): History | undefined {
  const refs: Record<string, string> = {};
  for (const ref of new Set([...Object.keys(own.refs), ...Object.keys(theirs.refs)])) {
    const [before, mine, other] = [agreed?.refs[ref], own.refs[ref], theirs.refs[ref]];
    const isBranch = ref.startsWith("refs/heads/");
    let next: string | undefined;
    if (mine === other || (agreed && other === before)) next = mine;
    else if ((agreed && mine === before) || !mine) next = other;
    else if (!other || !isBranch) next = mine;
    else if (repository.isAncestor(mine, other)) next = other;
    else if (repository.isAncestor(other, mine)) next = mine;
    else return undefined;
    if (next) refs[ref] = next;
  }
  const isMineMoved = !agreed || own.branch !== agreed.branch;
  const isTheirsMoved = agreed !== undefined && theirs.branch !== agreed.branch;
  if (own.branch !== theirs.branch && isMineMoved && isTheirsMoved) return undefined;
  const { branch, head } = isMineMoved ? own : theirs;
  return { refs, branch, head: branch === null ? head : (refs[`refs/heads/${branch}`] ?? null) };
}

/** In the middle of a merge or rebase, nothing may move. */
function isBusy({ root }: MountGrant): boolean {
  const marks = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD", "rebase-merge", "rebase-apply"];
  return marks.some((name) => lstatSync(join(root, ".git", name), { throwIfNoEntry: false }));
}

function offerBranches(repository: GitRepository, { refs }: History): void {
  for (const [ref, commit] of Object.entries(refs)) {
    if (!ref.startsWith("refs/heads/")) continue;
    repository.run("update-ref", cloudRefs + ref.slice("refs/heads/".length), commit);
  }
}

function moveTo(repository: GitRepository, own: History, next: History): void {
  const names = new Set([...Object.keys(own.refs), ...Object.keys(next.refs)]);
  const changes = Array.from(names, (ref) => ({ ref, from: own.refs[ref], to: next.refs[ref] }));
  const moved = changes.filter(({ from, to }) => from !== to);
  if (next.head && next.head !== own.head) moveIndex(repository, own.head, next.head);
  // Whoever misses a branch that went elsewhere finds it there.
  for (const { ref, from, to } of moved) {
    if (from && !to) repository.run("update-ref", removedRefs + ref.slice("refs/".length), from);
  }
  repository.updateRefs(moved);
  if (next.branch !== own.branch && next.branch !== null) {
    const ref = `refs/heads/${next.branch}`;
    repository.run("check-ref-format", ref);
    repository.run("symbolic-ref", "HEAD", ref);
  } else if (next.branch === null && next.head && next.head !== own.head) {
    repository.run("update-ref", "--no-deref", "HEAD", next.head);
  }
}

/**
 * What others have committed isn't a change here; what the user has put aside for their next commit stays so. The files
 * themselves stay as they are.
 */
function moveIndex(repository: GitRepository, from: string | null, to: string): void {
  if (from && repository.try("read-tree", "-i", "-m", from, to) !== undefined) return;
  // Both have the same file in it. The user's one can still be found.
  const staged = repository.try("ls-files") && repository.try("write-tree");
  if (staged) repository.run("update-ref", `${stagedRefs}${staged}`, staged);
  repository.run("read-tree", to);
}

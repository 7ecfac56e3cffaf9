import { closeSync, lstatSync, mkdirSync, rmdirSync, unlinkSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { ManifestEntry } from "@zundra/protocol/manifest";
import { BridgeError, type MountGrant } from "../context.ts";
import { isGitFolder } from "../served-names.ts";
import type { Commit } from "./commit.ts";
import { isDataless } from "./entry-status.ts";
import { removeEntry, replaceEntry, stagingName } from "./file-changes.ts";
import { createFile, writeAll } from "./file-reads.ts";
import {
  linkTarget,
  makeLink,
  type StagedResult,
  staysInside,
  writeStaged,
} from "./file-writes.ts";
import { inParent } from "./mount-folders.ts";

export interface ApplyOrder {
  path: string;
  /** What is on the disk now; null for nothing. */
  before: ManifestEntry | null;
  /** What is wanted there. */
  after: ManifestEntry | null;
  /** Holds the content of a file. */
  staged: string | null;
  /** Where a copy of what is replaced is kept. */
  backup: string;
}

export type ApplyResult = StagedResult | { directory: true } | { linked: true };

type StoredFile = Extract<ManifestEntry, { tier: "A" | "C" | "E" }>;
const isStored = (entry: ManifestEntry | null): entry is StoredFile | null =>
  entry === null || entry.tier === "A" || entry.tier === "C" || entry.tier === "E";

/**
 * Brings one entry of a folder that the cloud has too from one state to another, secrets included. Never inside a
 * repository's own folder: what stands there can make git start programs.
 */
export function syncApply(commit: Commit, mount: MountGrant, order: ApplyOrder): ApplyResult {
  const { path, before, after, staged, backup } = order;
  const isAllowed = mount.policy === "cloud" && isAbsolute(backup);
  if (!isAllowed || path.split("/").some(isGitFolder)) throw new BridgeError("scope");
  if (isStored(before) && isStored(after)) {
    const change = {
      path,
      stagedPath: after && staged,
      expectedPrevSha: before?.sha256 ?? null,
      expectedSize: after?.size ?? 0,
      expectedSha: after?.sha256 ?? null,
      mode: after?.mode,
    };
    if (after && staged === null) throw new BridgeError("scope");
    return writeStaged(commit, mount, change, { maximumBytes: Infinity, backup, secrets: true });
  }
  if (after?.tier === "L" && !staysInside(mount, path, after.target)) {
    throw new BridgeError("external_symlink_requires_selection");
  }
  const work = (name: string) => applyOther(commit, name, order);
  return inParent(mount, path, work, { create: after !== null, secrets: true });
}

/** For folders and links. */
function applyOther(
  commit: Commit,
  name: string,
  { before, after, backup }: ApplyOrder,
): ApplyResult {
  const status = lstatSync(name, { throwIfNoEntry: false });
  if (status && isDataless(name, status)) throw new BridgeError("unhydrated_files");
  const isFolder = status?.isDirectory() ?? false;

  if (before?.tier === "D" && isFolder && after === null) {
    removeEmpty(name);
    return { deleted: true };
  }
  if (before === null || before.tier === "D") {
    if (after?.tier === "D" && isFolder) return { directory: true };
    if (before || status) throw new BridgeError("conflict");
    if (after?.tier === "D") return makeFolder(name, after.mode);
    if (after?.tier !== "L") throw new BridgeError("conflict");
    makeLink(after.target, name);
    return { linked: true };
  }

  const isOld = (place: string) =>
    before.tier === "L" && lstatSync(place).isSymbolicLink() && linkTarget(place) === before.target;
  if (!status || (after && after.tier !== "L") || !isOld(name)) throw new BridgeError("conflict");
  keepLink(linkTarget(name), backup);
  if (!after) {
    removeEntry(commit, name, isOld);
    return { deleted: true };
  }
  return replaceLink(commit, name, after.target, isOld);
}

function removeEmpty(name: string): void {
  try {
    rmdirSync(name);
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? "";
    // Something is in it that stays on this computer.
    throw code === "ENOTEMPTY" || code === "EEXIST" ? new BridgeError("conflict") : error;
  }
}

function makeFolder(name: string, mode: number): ApplyResult {
  mkdirSync(name, { mode });
  return { directory: true };
}

function keepLink(target: string, backup: string): void {
  const file = createFile(backup);
  try {
    writeAll(file, Buffer.from(JSON.stringify({ tier: "L", target })));
  } finally {
    closeSync(file);
  }
}

function replaceLink(
  commit: Commit,
  name: string,
  target: string,
  isOld: (place: string) => boolean,
): ApplyResult {
  const staging = stagingName();
  makeLink(target, staging);
  const own = lstatSync(staging).ino;
  try {
    replaceEntry(commit, staging, name, isOld);
  } finally {
    if (lstatSync(staging, { throwIfNoEntry: false })?.ino === own) unlinkSync(staging);
  }
  return { linked: true };
}

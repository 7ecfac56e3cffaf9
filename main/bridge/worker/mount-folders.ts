import { lstatSync, mkdirSync, readdirSync, realpathSync, statSync } from "node:fs";
import { parse } from "node:path";
import { isPortablePath } from "@zundra/protocol/paths";
import { isWithin } from "../../files/inside.ts";
import { BridgeError, type MountGrant } from "../context.ts";
import { portable } from "../served-names.ts";
import { fileIdentity, folderIdentity, isDataless } from "./entry-status.ts";

/*
 * A path can lead elsewhere between the moment in which it is checked and that in which it is used. So nothing here
 * is reached by its path: this process steps into one folder after the other, looks each time where it has come
 * to, and then works on plain names in the folder in which it stands.
 */

/** Fails unless the mounted folder is still where and what it was. */
export function rootCheck({ root, identity }: MountGrant): void {
  const status = lstatSync(root);
  if (isDataless(root, status)) throw new BridgeError("unhydrated_files");
  const isSame = status.isDirectory() && folderIdentity(root) === identity;
  if (!isSame || realpathSync.native(root) !== root) throw new BridgeError("scope");
}

/** Does `work` in the mounted folder itself, and comes back in every case. */
export function inRoot<Result>(mount: MountGrant, work: () => Result): Result {
  const before = process.cwd();
  rootCheck(mount);
  try {
    process.chdir(mount.root);
    if (folderIdentity(".") !== mount.identity) throw new BridgeError("scope");
    return work();
  } finally {
    try {
      process.chdir(before);
    } catch {
      // It has gone. Whoever comes next begins at a root of their own.
      process.chdir(parse(before).root);
    }
  }
}

/** The identity of the folder in which this process stands. */
export const here = (): string => fileIdentity(statSync("."));

/** Goes into a folder of the one in which this process stands, never through a link. */
function stepInto(root: string, name: string): void {
  const status = lstatSync(name);
  if (isDataless(name, status)) throw new BridgeError("unhydrated_files");
  if (!status.isDirectory()) throw new BridgeError("scope");
  process.chdir(name);
  if (here() !== fileIdentity(status) || !isWithin(root, process.cwd())) {
    throw new BridgeError("scope");
  }
}

/** Does `work` in a folder of the one in which this process stands, and steps back. */
export function inside(root: string, name: string, work: () => void): void {
  const outer = here();
  try {
    stepInto(root, name);
    work();
  } finally {
    if (here() !== outer) process.chdir("..");
  }
  // The folder may have been moved meanwhile, and its parent is then another one.
  if (here() !== outer) throw new BridgeError("scope");
}

/** The name as the disk has it: some spell letters with marks in two characters. */
function actualName(name: string): string {
  const isFound = lstatSync(name, { throwIfNoEntry: false }) !== undefined;
  return nameAmong(() => readdirSync("."), name, isFound);
}

/** Disks find these by no other name than this one and its capitals. */
const plainLetters = /^[ -}]*$/;

/**
 * Some disks find a secret also by names that say nothing of it: by a short one, such as ID_RSA~1, or with old letters in
 * place of others. What is found so fails with "scope".
 */
export function nameAmong(list: () => readonly string[], name: string, isFound: boolean): string {
  if (isFound && plainLetters.test(name)) return name;
  const stored = list().find((each) => each.normalize("NFC") === name);
  if (isFound && stored === undefined) throw new BridgeError("scope");
  return stored ?? name;
}

export interface WayOptions {
  /** Makes missing folders. */
  create?: boolean;
  /** Also reaches what requests may not name, such as secrets that the cloud keeps encrypted. */
  secrets?: boolean;
}

/** Does `work` in a folder below the mounted one. */
export function inFolder<Result>(
  mount: MountGrant,
  names: readonly string[],
  work: () => Result,
  create = false,
): Result {
  return inRoot(mount, () => {
    for (const segment of names) {
      const name = actualName(segment);
      if (create) makeFolder(name);
      stepInto(mount.root, name);
    }
    return work();
  });
}

function makeFolder(name: string): void {
  if (lstatSync(name, { throwIfNoEntry: false })) return;
  try {
    mkdirSync(name, { mode: 0o700 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
}

/** Does `work` in the folder that holds `path`, with the entry's own name. */
export function inParent<Result>(
  mount: MountGrant,
  path: string,
  work: (name: string) => Result,
  { create = false, secrets = false }: WayOptions = {},
): Result {
  const names = (secrets ? plain(path) : portable(path)).split("/");
  const last = names.pop() ?? "";
  return inFolder(mount, names, () => work(actualName(last)), create);
}

function plain(path: string): string {
  const normalized = path.normalize("NFC");
  if (!isPortablePath(normalized)) throw new BridgeError("scope");
  return normalized;
}

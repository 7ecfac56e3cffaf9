import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, readFileSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";
import ignore from "ignore";
import type { ChunkRef } from "@zundra/protocol/manifest";
import { isCompressedKind } from "@zundra/protocol/packs";
import { isPortablePath, validRelativeLinkTarget } from "@zundra/protocol/paths";
import { credentialPath } from "@zundra/protocol/secrets";
import { BridgeError, type MountGrant } from "../../context.ts";
import {
  folderIdentity,
  isDataless,
  lastingIdentity,
  permissionBits,
  stampOf,
} from "../../worker/entry-status.ts";
import { backUpDatabase, isDatabase } from "../../worker/file-reads.ts";
import { linkTarget } from "../../worker/file-writes.ts";
import { waitForGitQuiescence } from "../../worker/git-quiet.ts";
import { inRoot, inside } from "../../worker/mount-folders.ts";
import { type EntryMap, expectLinksInside, type FolderEntry } from "./entries.ts";
import { ContentMeter, readInPieces, SecretFinder } from "./file-content.ts";
import { hasFile, isCacheFolder, isMadeByTool, isTransient } from "./skip-rules.ts";

const MiB = 1024 * 1024;
const smallBytes = 2 * MiB;
const mostEntries = 100_000;
const longestRules = MiB;
/** Of a folder that is only given to a chat to read. */
const contextLimits = { entries: 5000, bytes: 100 * MiB };
/** A later change within the same tick of the disk's clock would leave the stamp as it is. */
const surelyOldMs = 50;
const attempts = 3;

/** What was found out about a file, good as long as its stamp is the same. */
export interface KnownContent {
  stamp: string;
  sha256: string;
  size: number;
  chunks?: ChunkRef[];
  isSecret?: true;
  /** The content is that of a database with its log. */
  hasLog?: true;
}

/** Where a disk lies in a folder, and by what it is known again. */
export type DiskInside = [place: string, folder: string];

export interface SnapshotOptions {
  mount: MountGrant;
  /** Private: holds copies of databases that are in use. */
  staging: string;
  known?: ReadonlyMap<string, KnownContent>;
  /** What the folder held last. */
  former?: EntryMap;
  /** Which places in it lay on disks of their own. */
  disks?: readonly DiskInside[] | undefined;
  /** The folder is given to a chat to read: no secret goes along. */
  isContext?: boolean;
}

export interface FolderSnapshot {
  entries: Map<string, FolderEntry>;
  known: Map<string, KnownContent>;
  /** Where the content lies of databases that are in use, by its hash. */
  copies: Map<string, string>;
  /** Databases that a program has open. They must not be replaced. */
  inUse: Set<string>;
  /** Whatever couldn't be taken: names that other systems refuse, and what can't be read. */
  leftOut: string[];
  /** Files, or whole folders, of which nobody can tell how they are. */
  unread: string[];
  /** Places that lie on disks of their own, also while those are missing. */
  disks: DiskInside[];
  /** The user's rules for what stays here are in a link, or too long: everything goes along. */
  hasUnusedRules?: boolean;
}

/** Looks through a folder for everything that is to be the same elsewhere. Only what has changed is read. */
export function takeSnapshot(options: SnapshotOptions): FolderSnapshot {
  waitForGitQuiescence(options.mount.root);
  return inRoot(options.mount, () => new Walk(options).run());
}

type Rules = (path: string) => boolean;

/** What the user keeps on this computer; nothing where the file with the rules can't be used. Rules of git don't count. */
function ownRules(): Rules | undefined {
  const name = ".zundraignore";
  if (!lstatSync(name, { throwIfNoEntry: false })) return () => false;
  if (!hasFile(name) || statSync(name).size >= longestRules) return undefined;
  const rules = ignore().add(readFileSync(name, "utf8"));
  return (path) => rules.ignores(path);
}

const sideFile = /-(?:wal|shm|journal)$/;

class Walk {
  readonly #options: SnapshotOptions;
  readonly #rules = ownRules();
  readonly #found: FolderSnapshot = {
    entries: new Map(),
    known: new Map(),
    copies: new Map(),
    inUse: new Set(),
    leftOut: [],
    unread: [],
    disks: [],
    hasUnusedRules: this.#rules === undefined,
  };
  /** On which disk the walk is. */
  #disk = statSync(".").dev;
  #contextBytes = 0;

  constructor(options: SnapshotOptions) {
    this.#options = options;
  }

  run(): FolderSnapshot {
    this.#visit("", false);
    this.#missDisks();
    expectLinksInside(this.#found.entries.values());
    this.#found.leftOut.push(...this.#found.unread);
    return this.#found;
  }

  /** Goes through the folder in which this process stands. Its path has a slash at its end. */
  #visit(base: string, inOuterPackage: boolean): void {
    if (isDataless(".", statSync("."))) throw new BridgeError("unhydrated_files");
    const names = readdirSync(".").toSorted();
    const siblings = new Set(names);
    const inPackage = inOuterPackage || (names.includes("package.json") && hasFile("package.json"));
    for (const [name, path] of this.#distinct(names, base)) {
      const status = lstatSync(name, { throwIfNoEntry: false });
      // It has gone since the folder was read.
      if (!status) continue;
      const isFolder = status.isDirectory();
      if (!this.#isKnown(path) && isTransient(name)) continue;
      if (this.#rules?.(isFolder ? `${path}/` : path)) continue;
      if (this.#options.isContext && credentialPath(path)) continue;
      if (isDataless(name, status)) throw new BridgeError("unhydrated_files");
      if (status.isSymbolicLink()) this.#addLink(name, path, status);
      else if (status.isFile()) this.#addFile(name, path, status, siblings);
      else if (isFolder && !isMadeByTool(name, inPackage)) {
        this.#enter(name, path, status, inPackage);
      }
    }
  }

  /** The names that every system can keep beside each other, with their paths. */
  #distinct(names: readonly string[], base: string): [name: string, path: string][] {
    // What was taken before, and nothing else beside it, can be taken again.
    if (names.every((name) => this.#isKnown(base + name))) {
      return names.map((name) => [name, base + name]);
    }
    const chosen = new Map<string, [string, string]>();
    for (const name of names) {
      const path = (base + name).normalize("NFC");
      if (!isPortablePath(path)) {
        if (!isTransient(name)) this.#found.leftOut.push(path);
        continue;
      }
      const key = path.toLowerCase();
      const other = chosen.get(key);
      if (!other) chosen.set(key, [name, path]);
      else {
        // The one that is known elsewhere stays the one.
        const isKnown = this.#isFormer(path) && !this.#isFormer(other[1]);
        this.#found.leftOut.push(isKnown ? other[1] : path);
        if (isKnown) chosen.set(key, [name, path]);
      }
    }
    return [...chosen.values()];
  }

  /** Whether an earlier look has taken a file there. */
  #isKnown(path: string): boolean {
    return this.#options.known?.has(path) ?? false;
  }

  #isFormer(path: string): boolean {
    const { former } = this.#options;
    if (!former) return false;
    return former.has(path) || [...former.keys()].some((known) => known.startsWith(`${path}/`));
  }

  #enter(name: string, path: string, status: Stats, inPackage: boolean): void {
    const before = this.#found.entries.size;
    let isCache = false;
    const outer = this.#disk;
    if (status.dev !== outer) {
      this.#found.disks.push([path, lastingIdentity(folderIdentity(name)).id]);
    }
    this.#disk = status.dev;
    try {
      inside(this.#options.mount.root, name, () => {
        isCache = isCacheFolder();
        if (!isCache) this.#visit(`${path}/`, inPackage);
      });
    } catch (error) {
      if (!isClosedToUs(error)) throw error;
      this.#found.unread.push(path);
      return;
    } finally {
      this.#disk = outer;
    }
    if (isCache || this.#found.entries.size > before) return;
    this.#add({ ...factsOf(path, status), tier: "D", size: 0 });
  }

  #addLink(name: string, path: string, status: Stats): void {
    const target = linkTarget(name);
    if (!validRelativeLinkTarget(path, target)) {
      throw new BridgeError("external_symlink_requires_selection");
    }
    this.#add({ ...factsOf(path, status), mode: 0o777, tier: "L", size: 0, target });
  }

  #addFile(name: string, path: string, status: Stats, siblings: ReadonlySet<string>): void {
    const database = name.replace(sideFile, "");
    const isLog = database !== name && siblings.has(database);
    if (isLog && hasFile(database) && isDatabase(database)) return;
    let content: KnownContent | undefined;
    try {
      content = this.#contentOf(name, path, status, siblings);
    } catch (error) {
      if (isClosedToUs(error)) this.#found.unread.push(path);
      else if (!isGone(error)) throw error;
      return;
    }
    if (!content) {
      this.#found.unread.push(path);
      return;
    }
    const { sha256, size, chunks, isSecret } = content;
    if (isSecret && this.#options.isContext) return;
    this.#found.known.set(path, content);
    const large = size < smallBytes ? "A" : "C";
    const tier = isSecret ? "E" : large;
    this.#add({ ...factsOf(path, status), tier, size, sha256, ...(chunks && { chunks }) });
    this.#contextBytes += size;
  }

  /** Nothing for a file that doesn't hold still, or a database that nobody can copy. */
  #contentOf(
    name: string,
    path: string,
    first: Stats,
    siblings: ReadonlySet<string>,
  ): KnownContent | undefined {
    const logs = ["-wal", "-journal"]
      .filter((end) => siblings.has(name + end))
      .map((end) => lstatSync(name + end, { throwIfNoEntry: false }));
    const isInUse = logs.some(Boolean) && isDatabase(name);
    const stampNow = (status: Stats) =>
      [status, ...(isInUse ? logs : [])].map((one) => (one ? stampOf(one) : "")).join();
    if (isInUse) this.#found.inUse.add(path);
    const known = this.#options.known?.get(path);
    if (known && known.stamp === stampNow(first)) return known;

    // An empty log changes nothing: the file is the whole database.
    const hasLog = logs.some((log) => log !== undefined && log.size > 0);
    if (isInUse && hasLog) return this.#copyDatabase(name, path, stampNow(first));
    let status = first;
    for (let attempt = 1; attempt <= attempts; attempt += 1) {
      try {
        return this.#read(name, path, status, stampNow(status));
      } catch (error) {
        if (!(error instanceof BridgeError) || error.code !== "conflict") throw error;
        status = lstatSync(name);
        if (!status.isFile()) return undefined;
      }
    }
    return undefined;
  }

  #read(name: string, path: string, status: Stats, stamp: string): KnownContent {
    const begun = Date.now();
    const meter = new ContentMeter();
    const secrets = new SecretFinder();
    const isNamedSecret = credentialPath(path);
    // Nothing that was compressed can be read as a key.
    const isCompressed = isCompressedKind(path);
    readInPieces(name, status, (bytes) => {
      meter.add(bytes);
      if (!isNamedSecret && !isCompressed) secrets.add(bytes);
    });
    const isYoung = Math.abs(begun - status.ctimeMs) < surelyOldMs;
    const content = meter.finish();
    return {
      // A young one is read again the next time.
      stamp: isYoung ? "" : stamp,
      ...content,
      ...((isNamedSecret || secrets.found) && { isSecret: true }),
    };
  }

  #copyDatabase(name: string, path: string, stamp: string): KnownContent | undefined {
    const copy = join(this.#options.staging, `${randomUUID()}.database`);
    try {
      backUpDatabase(name, copy);
    } catch {
      return undefined;
    }
    const content = this.#read(copy, path, lstatSync(copy), stamp);
    this.#found.copies.set(content.sha256, copy);
    return { ...content, stamp, hasLog: true };
  }

  #add(entry: FolderEntry): void {
    const { entries } = this.#found;
    entries.set(entry.relPath, entry);
    if (entries.size > mostEntries) throw new BridgeError("manifest_too_large");
    const isTooMuch =
      entries.size > contextLimits.entries || this.#contextBytes > contextLimits.bytes;
    if (this.#options.isContext && isTooMuch) throw new BridgeError("context_pack_limit");
  }

  /** Without its disk, a place looks as if everything in it had been removed. */
  #missDisks(): void {
    const { entries, unread, disks } = this.#found;
    const connected = new Set(disks.map(([place]) => place));
    for (const [place, folder] of this.#options.disks ?? []) {
      if (connected.has(place) || unread.includes(place)) continue;
      const isMissed = ([path]: [string, unknown]) =>
        path.startsWith(`${place}/`) && !entries.has(path);
      if (![...(this.#options.former ?? [])].some(isMissed)) continue;
      unread.push(place);
      disks.push([place, folder]);
    }
  }
}

const factsOf = (relPath: string, status: Stats) => ({
  relPath,
  mode: permissionBits(status),
  mtimeMs: Math.max(0, status.mtimeMs),
});

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? "";
const isClosedToUs = (error: unknown) => ["EACCES", "EPERM", "EIO"].includes(codeOf(error));
const isGone = (error: unknown) => ["ENOENT", "ENOTDIR"].includes(codeOf(error));

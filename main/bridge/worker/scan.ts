import { createHash } from "node:crypto";
import { lstatSync, readdirSync, readFileSync, readlinkSync, type Stats } from "node:fs";
import ignore, { type Ignore } from "ignore";
import type { GitState, ManifestEntry } from "@zundra/protocol/manifest";
import { isPortablePath, validRelativeLinkTarget } from "@zundra/protocol/paths";
import type { SecretKind } from "@zundra/protocol/secrets";
import { BridgeError, type MountGrant } from "../context.ts";
import { classifySecretFile, extractEnvKeyNames } from "../secret-names.ts";
import { isExcludedName } from "../served-names.ts";
import { isDataless, permissionBits, stampOf } from "./entry-status.ts";
import { hashRegularFileStream, readRegular, smallFileBytes } from "./file-reads.ts";
import { largeFileBytes } from "./file-writes.ts";
import { type GitInspection, inspectGitRepository } from "./git-inspection.ts";
import { waitForGitQuiescence } from "./git-quiet.ts";
import { inRoot, inside } from "./mount-folders.ts";
import { beginsWithSecret } from "./secret-content.ts";

const MiB = 1024 * 1024;
const longestPath = 4096;
const largestListed = 512 * MiB;
/** How much of what git doesn't know is taken in. */
const softLimits = { bytes: 450 * MiB, files: 80_000 };
/** Beyond the first no folder is entered, beyond the second no file is; the last is what a list may hold. */
const entryLimits = { folders: 98_000, files: 99_500, all: 100_000 };

/** A file that is written twice between two ticks of the disk's clock looks the same: it is read again. */
const clockTickMs = 20;

/** Untracked, they hold what can be built again. */
const buildFolders = new Set(["dist", "out", "build", "target", "coverage", "renderer-dist"]);

/** What the last scan found out about a file, good as long as its stamp is the same. */
export type KnownFile = { stamp: string; size: number; mode: number; mtimeMs: number } & (
  | { tier: "A" | "C"; sha256: string }
  | { tier: "S"; reason: SecretKind | "secret_pattern"; envKeys?: string[] }
);
export type StatCache = Readonly<Record<string, KnownFile>>;

export interface Truncation {
  skippedUntrackedFiles: number;
  skippedUntrackedBytes: number;
  limitReached: "files" | "bytes";
}

export interface ScanOrder {
  /** As the last scan gave it. */
  statCache?: StatCache | undefined;
  /** Keeps it here for the next scan instead, so that it needn't go back and forth. */
  remember?: boolean | undefined;
  /** Large files whose content the cloud has, by their paths. */
  priorTierC?: Readonly<Record<string, { size: number; sha256: string }>> | undefined;
}

export interface ScanResult {
  entries: ManifestEntry[];
  gitState?: GitState;
  headBlobs: GitInspection["headBlobs"];
  statCache: StatCache;
  truncation?: Truncation;
}

/** All rules that hold in a folder. */
interface Rules {
  /** Those of deeper folders come later, and hold over the others. */
  lines: readonly string[];
  test: Ignore;
}

/** By the identity of their folders. */
const remembered = new Map<string, ReadonlyMap<string, KnownFile>>();

/** Lists every file of the folder that git and the user's rules leave in, and what is to be known of it. */
export function scanDetailed(mount: MountGrant, order: ScanOrder = {}): ScanResult {
  if (mount.policy === "bridge-only") throw new BridgeError("scope");
  return inRoot(mount, () => {
    waitForGitQuiescence(mount.root);
    const git = inspectGitRepository(mount.root);
    const { remember = false, statCache, priorTierC = {} } = order;
    const known = statCache ? new Map(Object.entries(statCache)) : remembered.get(mount.identity);
    const scan = new Scan(mount.root, git, known ?? new Map(), priorTierC);
    const result = scan.run();
    if (!remember) return { ...result, statCache: Object.fromEntries(scan.found) };
    remembered.set(mount.identity, scan.found);
    return { ...result, statCache: {} };
  });
}

export interface SmallFile {
  path: string;
  size: number;
  isTracked: boolean;
}

/** The small files that a scan would take in, found without reading any. Some may begin with a secret. */
export function listSmallFiles(mount: MountGrant): SmallFile[] {
  if (mount.policy === "bridge-only") throw new BridgeError("scope");
  return inRoot(mount, () => {
    const found: SmallFile[] = [];
    const git = inspectGitRepository(mount.root, { onlyFiles: true });
    new Scan(mount.root, git, new Map(), {}, (file) => found.push(file)).run();
    return found;
  });
}

class Scan {
  readonly #root: string;
  readonly #git: GitInspection;
  readonly #known: ReadonlyMap<string, KnownFile>;
  readonly #prior: NonNullable<ScanOrder["priorTierC"]>;
  /** Gets each small file instead of its being read. */
  readonly #onSmall: ((file: SmallFile) => void) | undefined;
  readonly #entries: ManifestEntry[] = [];
  /** What is known for the next scan. */
  readonly found = new Map<string, KnownFile>();
  /** Paths of entries, and of the folders that hold them, as systems see them that ignore case. */
  readonly #taken = new Set<string>();
  readonly #holding = new Set<string>();
  readonly #small = { bytes: 0, files: 0 };
  readonly #start = Date.now();
  #truncation: Truncation | undefined;

  constructor(
    root: string,
    git: GitInspection,
    known: ReadonlyMap<string, KnownFile>,
    prior: NonNullable<ScanOrder["priorTierC"]>,
    onSmall?: (file: SmallFile) => void,
  ) {
    this.#root = root;
    this.#git = git;
    this.#known = known;
    this.#prior = prior;
    this.#onSmall = onSmall;
  }

  run(): Omit<ScanResult, "statCache"> {
    const { ignoreTexts, state, headBlobs } = this.#git;
    this.#visit("", rulesOf(ignoreTexts.flatMap((text) => linesFor("", text))));
    return {
      entries: this.#entries,
      ...(state && { gitState: state }),
      headBlobs,
      ...(this.#truncation && { truncation: this.#truncation }),
    };
  }

  /** Goes through the folder in which this process stands. `base` is its path with a slash. */
  #visit(base: string, above: Rules): void {
    const own = ignoreFileHere();
    const rules = own === undefined ? above : rulesOf([...above.lines, ...linesFor(base, own)]);
    for (const stored of readdirSync(".").toSorted()) {
      const name = stored.normalize("NFC");
      const path = base + name;
      if (isExcludedName(name) || !isPortablePath(name) || path.length > longestPath) continue;
      if (this.#taken.has(path.toLowerCase())) continue;
      const { tracked, trackedFolders } = this.#git;
      const isTracked = tracked.has(path) || trackedFolders.has(path);
      if (!isTracked && buildFolders.has(name)) continue;
      // It may have gone since the folder was read.
      const status = lstatSync(stored, { throwIfNoEntry: false });
      if (!status) continue;
      if (isDataless(stored, status)) throw new BridgeError("unhydrated_files");
      const isLeftOut = rules.test.ignores(status.isDirectory() ? `${path}/` : path);
      if (!isTracked && isLeftOut) continue;
      if (status.isDirectory()) this.#enter(stored, name, path, rules);
      else this.#add(stored, name, path, status, isTracked);
    }
  }

  #enter(stored: string, name: string, path: string, rules: Rules): void {
    if (classifySecretFile(name) || this.#entries.length >= entryLimits.folders) return;
    inside(this.#root, stored, () => this.#visit(`${path}/`, rules));
  }

  #add(stored: string, name: string, path: string, status: Stats, isTracked: boolean): void {
    const { size } = status;
    const mtimeMs = Math.max(0, status.mtimeMs);
    if (status.isSymbolicLink()) {
      const target = targetOf(stored);
      if (target === undefined || !validRelativeLinkTarget(path, target)) return;
      this.#take({ relPath: path, tier: "L", size: 0, mode: 0o777, mtimeMs, target });
      return;
    }
    const isTaken = status.isFile() && size <= largestListed;
    if (!isTaken || this.#entries.length >= entryLimits.files) return;
    const mode =
      process.platform === "win32" ? (this.#git.modes.get(path) ?? 0o644) : permissionBits(status);
    const known = this.#knownFile(path, status);
    const common = { relPath: path, size, mode, mtimeMs };
    const secretKind = classifySecretFile(name);
    if (secretKind) {
      if (size <= smallFileBytes) this.#addSecret(stored, common, status, secretKind, known);
    } else if (size > smallFileBytes) this.#addLarge(stored, common, status, known);
    else if (this.#onSmall) this.#onSmall({ path, size, isTracked });
    else this.#addSmall(stored, common, status, isTracked, known);
  }

  #knownFile(path: string, status: Stats): KnownFile | undefined {
    const known = this.#known.get(path);
    return known?.size === status.size && known.stamp === stampOf(status) ? known : undefined;
  }

  #addSecret(
    stored: string,
    common: Common,
    status: Stats,
    reason: SecretKind,
    known: KnownFile | undefined,
  ): void {
    const look = (): KnownFile => {
      const envKeys = reason === "env_file" ? envKeysOf(stored) : [];
      const found = { tier: "S" as const, reason, ...(envKeys.length > 0 && { envKeys }) };
      return { ...factsOf(common, status), ...found };
    };
    this.#keep(common, known?.tier === "S" ? known : look());
  }

  /** Such a file is read only where the cloud may have the very same. */
  #addLarge(stored: string, common: Common, status: Stats, known: KnownFile | undefined): void {
    const { relPath, size } = common;
    const prior = Object.hasOwn(this.#prior, relPath) ? this.#prior[relPath] : undefined;
    if (size > largeFileBytes) this.#take({ ...common, tier: "B" });
    else if (known?.tier === "C") this.#keep(common, known);
    else if (prior?.size === size && hashOf(stored) === prior.sha256) {
      const { sha256 } = prior;
      this.#keep(common, { ...factsOf(common, status), tier: "C", sha256 });
    } else this.#take({ ...common, tier: "B" });
  }

  #addSmall(
    stored: string,
    common: Common,
    status: Stats,
    isTracked: boolean,
    known: KnownFile | undefined,
  ): void {
    if (!isTracked && this.#isTooMuch(common.size)) return;
    const look = (): KnownFile => {
      const { bytes } = readRegular(stored, smallFileBytes);
      const facts = factsOf(common, status);
      if (!isTracked && beginsWithSecret(bytes)) {
        return { ...facts, tier: "S", reason: "secret_pattern" };
      }
      const sha256 = createHash("sha256").update(bytes).digest("hex");
      return { ...facts, tier: "A", sha256 };
    };
    this.#keep(common, known && known.tier !== "C" ? known : look());
  }

  #isTooMuch(size: number): boolean {
    const isMany = this.#small.files >= softLimits.files;
    if (!isMany && this.#small.bytes + size <= softLimits.bytes) return false;
    this.#truncation ??= {
      skippedUntrackedFiles: 0,
      skippedUntrackedBytes: 0,
      limitReached: isMany ? "files" : "bytes",
    };
    this.#truncation.skippedUntrackedFiles += 1;
    this.#truncation.skippedUntrackedBytes += size;
    return true;
  }

  /** Takes in a file whose content is known, and remembers it for the next scan. */
  #keep(common: Common, known: KnownFile): void {
    if (Math.abs(this.#start - known.mtimeMs) > clockTickMs) this.found.set(common.relPath, known);
    if (known.tier === "S") {
      const { tier, reason, envKeys } = known;
      this.#take({ ...common, tier, reason, ...(envKeys && { envKeys }) });
      return;
    }
    const { tier, sha256 } = known;
    if (tier === "A") {
      this.#small.bytes += common.size;
      this.#small.files += 1;
    }
    // Written out, since it happens most, and copying an object takes far longer.
    const { relPath, size, mode, mtimeMs } = common;
    this.#take({ relPath, size, mode, mtimeMs, tier, sha256 });
  }

  #take(entry: ManifestEntry): void {
    const key = entry.relPath.toLowerCase();
    // No other system could keep a file beside a folder of its name.
    if (this.#holding.has(key)) throw new BridgeError("failed");
    if (this.#entries.push(entry) > entryLimits.all) throw new BridgeError("manifest_too_large");
    this.#taken.add(key);
    let end = key.lastIndexOf("/");
    while (end > 0 && !this.#holding.has(key.slice(0, end))) {
      this.#holding.add(key.slice(0, end));
      end = key.lastIndexOf("/", end - 1);
    }
  }
}

type Common = Pick<ManifestEntry, "relPath" | "size" | "mode" | "mtimeMs">;

const factsOf = ({ size, mode, mtimeMs }: Common, status: Stats) => ({
  stamp: stampOf(status),
  size,
  mode,
  mtimeMs,
});

const rulesOf = (lines: readonly string[]): Rules => ({
  lines,
  // As git takes them, whose folders on other systems mean both letter cases.
  test: ignore({ ignorecase: process.platform !== "linux" }).add(lines),
});

/** The rules of a folder as they would stand at the top. `base` is its path with a slash. */
function linesFor(base: string, text: string): string[] {
  const folder = base.replaceAll(/[\\*?[\]]/g, String.raw`\$&`);
  return text.split(/\r?\n/).flatMap((line) => {
    if (line.trim() === "" || line.startsWith("#")) return [];
    if (base === "") return [line];
    const [, not = "", rule = ""] = /^(!?)(.*)$/.exec(line) ?? [];
    // One without a slash before its end holds at any depth.
    const place = /\/(?=.*\S)/.test(rule) ? rule.replace(/^\//, "") : `**/${rule}`;
    return [`${not}/${folder}${place}`];
  });
}

/** The text of the folder's own rules. */
function ignoreFileHere(): string | undefined {
  const status = lstatSync(".gitignore", { throwIfNoEntry: false });
  if (!status?.isFile() || status.size > smallFileBytes) return undefined;
  if (isDataless(".gitignore", status)) throw new BridgeError("unhydrated_files");
  try {
    return readFileSync(".gitignore", "utf8");
  } catch {
    return undefined;
  }
}

function targetOf(name: string): string | undefined {
  try {
    const target = readlinkSync(name);
    return process.platform === "win32" ? target.replaceAll("\\", "/") : target;
  } catch {
    return undefined;
  }
}

function hashOf(name: string): string | undefined {
  try {
    return hashRegularFileStream(name, largeFileBytes).sha256;
  } catch {
    return undefined;
  }
}

function envKeysOf(name: string): string[] {
  try {
    return extractEnvKeyNames(readRegular(name, smallFileBytes).bytes);
  } catch {
    return [];
  }
}

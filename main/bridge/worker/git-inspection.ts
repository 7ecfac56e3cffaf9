import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { lstatSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { normalizeGitRemoteUrl } from "@zundra/protocol/git-remote";
import type { GitState } from "@zundra/protocol/manifest";
import { withGitSettings } from "../../workbench/agent-environment.ts";
import { gitProgram } from "../../workbench/git/git-program.ts";
import {
  type GitSetting,
  listSettings,
  namesProgram,
  repositorySettings,
} from "../../workbench/git/git-settings.ts";
import { BridgeError } from "../context.ts";
import { scanPortable } from "../served-names.ts";
import { fileIdentity, isDataless, stampOf } from "./entry-status.ts";
import { smallFileBytes } from "./file-reads.ts";

const MiB = 1024 * 1024;
const answerBytes = 8 * MiB;
/** Enough to list as many files as a folder may have here. */
const listingBytes = 128 * MiB;
const ignoreFileBytes = 256 * 1024;
const changedPathsRead = 64;
const fullHash = /^[0-9a-f]{40,64}$/;

interface RunOptions {
  timeoutMs?: number;
  maximumBytes?: number;
  /** Settings that hold over those of the repository. */
  settings?: readonly (readonly [string, string])[];
  /** What git reads. */
  input?: string | undefined;
  /** An open file that takes what git prints, however long that is. */
  output?: number | undefined;
}

/**
 * What git prints in the folder in which this process stands, or nothing when it fails. It takes no locks, and starts
 * and fetches nothing.
 */
export function runGit(
  root: string,
  args: readonly string[],
  { timeoutMs = 3500, maximumBytes = answerBytes, settings = [], input, output }: RunOptions = {},
): Buffer | undefined {
  const program = gitProgram();
  if (!program) return undefined;
  const { PATH, USERPROFILE, SystemRoot } = process.env;
  const env = withGitSettings(
    {
      PATH,
      HOME: homedir(),
      USERPROFILE,
      SystemRoot,
      LC_ALL: "C",
      GIT_OPTIONAL_LOCKS: "0",
      GIT_TERMINAL_PROMPT: "0",
      // What is missing in a partial copy would be fetched, by programs that the repository names.
      GIT_NO_LAZY_FETCH: "1",
      GIT_ALLOW_PROTOCOL: "none",
      // A folder without a repository isn't a part of one around it.
      GIT_CEILING_DIRECTORIES: dirname(root),
    },
    [["log.showSignature", "false"], ...settings],
  );
  const { status, stdout, error } = spawnSync(program, ["--no-optional-locks", ...args], {
    env,
    stdio: [input === undefined ? "ignore" : "pipe", output ?? "pipe", "ignore"],
    input,
    timeout: timeoutMs,
    maxBuffer: maximumBytes,
    windowsHide: true,
  });
  return status === 0 && !error ? (stdout ?? Buffer.alloc(0)) : undefined;
}

export interface GitInspection {
  /** Paths, in one spelling. */
  tracked: ReadonlySet<string>;
  trackedFolders: ReadonlySet<string>;
  /** Permission bits, for systems whose files have none. */
  modes: ReadonlyMap<string, number>;
  /** Rules that hold for the whole folder, the user's own first. */
  ignoreTexts: readonly string[];
  state?: GitState;
  /** Committed versions of changed files as Base64, by hash. */
  headBlobs: Readonly<Record<string, string>>;
}

/** `onlyFiles` leaves out what is known of commits and changes, for which git would look through everything. */
export function inspectGitRepository(root: string, { onlyFiles = false } = {}): GitInspection {
  const ignoreTexts: string[] = [];
  const addRules = (path: string) => {
    const text = ignoreRules(path);
    if (text !== undefined) ignoreTexts.push(text);
  };
  addRules(join(homedir(), ".config/git/ignore"));
  const folder = join(root, ".git");
  const status = lstatSync(folder, { throwIfNoEntry: false });
  if (!status || status.isSymbolicLink()) {
    const nothing = { tracked: new Set<string>(), trackedFolders: new Set<string>() };
    return { ...nothing, modes: new Map(), ignoreTexts, headBlobs: {} };
  }
  if (isDataless(folder, status)) throw new BridgeError("unhydrated_files");

  const paths = lineOf(
    root,
    1500,
    "rev-parse",
    "--git-path",
    "info/exclude",
    "--git-path",
    "index",
  );
  const [exclude, index] = paths.split("\n").map((path) => path && resolve(root, path));
  if (exclude) addRules(exclude);
  const state = onlyFiles ? { headBlobs: {} } : stateOf(root);
  const inspection = { ...trackedFiles(root, index), ignoreTexts, ...state };
  // A link that took the place of the repository leads to another one.
  const after = lstatSync(folder, { throwIfNoEntry: false });
  if (!after || fileIdentity(after) !== fileIdentity(status)) throw new BridgeError("conflict");
  return inspection;
}

type TrackedFiles = Pick<GitInspection, "tracked" | "trackedFolders" | "modes">;

/** Good as long as git's own list is the same file. */
let lastListing: { root: string; stamp: string; files: TrackedFiles } | undefined;

function trackedFiles(root: string, index: string | undefined): TrackedFiles {
  const status = index ? lstatSync(index, { throwIfNoEntry: false }) : undefined;
  const stamp = status && stampOf(status);
  if (stamp && lastListing?.root === root && lastListing.stamp === stamp) return lastListing.files;
  const limits = { timeoutMs: 4500, maximumBytes: listingBytes };
  const listing = runGit(root, ["ls-files", "-s", "-z"], limits);
  const files = trackedIn(listing?.toString() ?? "");
  lastListing = stamp && listing ? { root, stamp, files } : undefined;
  return files;
}

/** The rules that a file brings for all folders. Nothing for a file that isn't there or can't be read. */
function ignoreRules(path: string): string | undefined {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status?.isFile() || status.size > ignoreFileBytes) return undefined;
  if (isDataless(path, status)) throw new BridgeError("unhydrated_files");
  try {
    return readFileSync(path, "utf8");
  } catch {
    return undefined;
  }
}

/** One line that git prints, "" when it fails. */
const lineOf = (root: string, timeoutMs: number, ...args: string[]): string =>
  runGit(root, args, { timeoutMs })?.toString().trim() ?? "";

/** Reads what `ls-files` prints: mode, hash and stage, a tab, the path. */
function trackedIn(listing: string): TrackedFiles {
  const tracked = new Set<string>();
  const trackedFolders = new Set<string>();
  const modes = new Map<string, number>();
  for (const record of listing.split("\0")) {
    const tab = record.indexOf("\t");
    if (tab < 0) continue;
    const path = record.slice(tab + 1).normalize("NFC");
    tracked.add(path);
    if (record.startsWith("100755")) modes.set(path, 0o755);
    else if (record.startsWith("100644")) modes.set(path, 0o644);
    let end = path.lastIndexOf("/");
    while (end > 0 && !trackedFolders.has(path.slice(0, end))) {
      trackedFolders.add(path.slice(0, end));
      end = path.lastIndexOf("/", end - 1);
    }
  }
  return { tracked, trackedFolders, modes };
}

function stateOf(root: string): { state: GitState; headBlobs: Record<string, string> } {
  const head = lineOf(root, 1500, "rev-parse", "--verify", "HEAD");
  const branch = lineOf(root, 1500, "symbolic-ref", "--quiet", "--short", "HEAD");
  const headCommit = fullHash.test(head) ? head : null;
  const settings = repositorySettings(runGit(root, listSettings)?.toString() ?? "");
  const origin = settings.findLast(({ name }) => name === "remote.origin.url");
  const remote = normalizeGitRemoteUrl(origin?.value ?? "");
  const repoFingerprint = fingerprintOf(root, remote, headCommit);
  const recentCommits = headCommit ? recentCommitsIn(root) : [];
  const { dirtyCount, headBaseBlobs, headBlobs } = changesIn(root, headCommit, settings);
  const state: GitState = {
    ...(repoFingerprint && { repoFingerprint }),
    ...(remote && { remoteUrl: `https://${remote}` }),
    branch: branch || null,
    headCommit,
    detached: headCommit !== null && branch === "",
    dirtyCount,
    ...(recentCommits.length > 0 && { recentCommits }),
    ...(Object.keys(headBaseBlobs).length > 0 && { headBaseBlobs }),
  };
  return { state, headBlobs };
}

/** What makes two copies the same repository: where they come from, or how they began. */
function fingerprintOf(
  root: string,
  remote: string | undefined,
  headCommit: string | null,
): string | undefined {
  if (remote) return `git:${remote}`;
  if (!headCommit) return undefined;
  const [first = ""] = lineOf(root, 2000, "rev-list", "--max-parents=0", "HEAD").split("\n");
  return fullHash.test(first) ? `root:${first}` : undefined;
}

function recentCommitsIn(root: string): NonNullable<GitState["recentCommits"]> {
  const args = ["log", "-n", "20", "--pretty=format:%h%x09%an%x09%aI%x09%s"];
  const listed = runGit(root, args, { timeoutMs: 2000 })?.toString() ?? "";
  return listed.split("\n").flatMap((line) => {
    const [sha = "", author = "", at = "", ...rest] = line.split("\t");
    const subject = rest.join("\t").trim().slice(0, 240);
    if (!/^[0-9a-f]{7,64}$/.test(sha) || !subject) return [];
    return {
      sha,
      subject,
      ...(author && { author: author.slice(0, 120) }),
      ...(at && { at: at.slice(0, 64) }),
    };
  });
}

/** The files that differ from the last commit, and what the first of them were there. */
function changesIn(root: string, headCommit: string | null, own: readonly GitSetting[]) {
  const headBaseBlobs: NonNullable<GitState["headBaseBlobs"]> = {};
  const headBlobs: Record<string, string> = {};
  if (!headCommit) return { dirtyCount: 0, headBaseBlobs, headBlobs };
  // To compare files, git would run the filters that the repository brings.
  const settings = own
    .filter(namesProgram)
    .flatMap(({ name }): (readonly [string, string])[] => [
      [name, ""],
      ...(name.startsWith("filter.") ? [[name.replace(/\w+$/, "required"), "false"] as const] : []),
    ]);
  const args = ["diff", "--name-only", "--ignore-submodules=dirty", "-z", "HEAD"];
  const listed = runGit(root, args, { timeoutMs: 2500, settings })?.toString() ?? "";
  const changed = listed.split("\0").filter(Boolean);
  for (const path of changed.slice(0, changedPathsRead)) {
    const known = scanPortable(path);
    if (!known || known.secretKind) continue;
    const bytes = runGit(root, ["cat-file", "blob", `HEAD:${path}`], { timeoutMs: 2500 });
    if (!bytes || bytes.length > smallFileBytes) continue;
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    headBaseBlobs[known.normalized] = { sha256, size: bytes.length };
    headBlobs[sha256] = bytes.toString("base64");
  }
  return { dirtyCount: changed.length, headBaseBlobs, headBlobs };
}

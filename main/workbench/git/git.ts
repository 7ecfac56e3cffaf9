import { dirname } from "node:path";
import { OutputTooLongError, run } from "@zundra/system/run";
import type { Environment } from "../../network/child-network-env.ts";
import { agentChildEnvironment } from "../agent-environment.ts";
import { gitProgram } from "./git-program.ts";

export type GitFailureKind = "folder" | "branch" | "busy" | "conflict" | "worktree" | "failed";

/** Pages turn the marker in the message into a text. */
export class GitFailure extends Error {
  override name = "GitFailure";

  constructor(kind: GitFailureKind, cause?: unknown) {
    super(`[zundra:git-${kind}]`, { cause });
  }
}

const listingMs = 30_000;
/** The longest that a timer can wait. */
const untilDoneMs = 2 ** 31 - 1;
/** Enough to list a million files. */
const maximumBytes = 128 * 1024 * 1024;

/** A git hook may have started the program: its repository must not take the place of the folder. */
const repositoryVariables = [
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_INDEX_FILE",
  "GIT_COMMON_DIR",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
];

/** Only looks. Rejects with what git said. */
export function git(folder: string, ...args: string[]): Promise<string> {
  return runGit(folder, args, listingMs);
}

/** Changes the folder, for as long as it takes: ended half-way, git leaves a broken tree. */
export function changeWithGit(folder: string, ...args: string[]): Promise<string> {
  return runGit(folder, args, untilDoneMs);
}

const cloneMs = 120_000;

/**
 * Fetches the newest files of a repository, or those of a branch, a tag or a commit, into `folder`, which isn't there
 * yet. Nothing of it runs.
 */
export async function cloneWithGit(
  address: string,
  folder: string,
  signal: AbortSignal,
  revision?: string,
): Promise<void> {
  const commit = /^[\da-f]{40}$/.test(revision ?? "") ? revision : undefined;
  const options = ["--depth=1", "--single-branch", "--no-tags", "--no-recurse-submodules"];
  const quiet = ["--quiet", "--template=", "--config=core.hooksPath=/dev/null"];
  const which = commit ? ["--no-checkout"] : revision ? [`--branch=${revision}`] : [];
  const args = ["clone", ...options, ...quiet, ...which, "--", address, folder];
  await runGit(dirname(folder), args, cloneMs, signal);
  if (!commit) return;
  await runGit(folder, ["fetch", "--quiet", "--depth=1", "origin", commit], cloneMs, signal);
  await runGit(folder, ["checkout", "--quiet", "--detach", commit], cloneMs, signal);
}

/** In which git finds the folder's own repository and starts none of the programs that ordinary files can name. */
export function gitEnvironment(): Environment {
  const env = agentChildEnvironment();
  for (const name of repositoryVariables) delete env[name];
  // Nobody is asked for a password, neither in a terminal nor by another program's window.
  return { ...env, GIT_TERMINAL_PROMPT: "0", GIT_ASKPASS: "" };
}

async function runGit(
  folder: string,
  args: string[],
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<string> {
  const options = { env: { ...gitEnvironment(), LC_ALL: "C" }, timeoutMs, maximumBytes, signal };
  const program = gitProgram();
  if (!program) throw new Error("git isn’t installed.");
  const { code, stdout, stderr } = await run(program, ["-C", folder, ...args], options);
  if (code === 0) return stdout.toString();
  throw new Error(stderr.toString().trim() || `git ended with ${code}.`);
}

const phrases: readonly (readonly [GitFailureKind, RegExp])[] = [
  [
    "conflict",
    /overwritten|local changes|untracked working tree|unmerged|resolve your current index/i,
  ],
  [
    "worktree",
    /already checked out|already used by worktree|is a missing but already registered worktree/i,
  ],
  ["branch", /already exists|not a valid branch|invalid branch name|not a valid object name/i],
  ["busy", /index\.lock|another git process/i],
];

/** What a failed change means for the user. */
export function gitFailure(error: unknown): GitFailure {
  if (error instanceof GitFailure) return error;
  if (error instanceof OutputTooLongError) return new GitFailure("failed", error);
  const message = error instanceof Error ? error.message : String(error);
  const kind = phrases.find(([, phrase]) => phrase.test(message))?.[0] ?? "failed";
  return new GitFailure(kind, error);
}

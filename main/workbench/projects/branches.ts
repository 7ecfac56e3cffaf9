import { realpathSync, statSync } from "node:fs";
import { isAbsolute, relative, resolve, sep } from "node:path";
import type { BranchSelection, Worktree } from "@zundra/protocol/records/git";
import { isInside } from "../../files/inside.ts";
import { changeWithGit, git, GitFailure, gitFailure } from "../git/git.ts";

const noRepository: BranchSelection = {
  repository: false,
  current: null,
  detached: false,
  branches: [],
};

/** The branches of a folder's repository, and which one it shows. */
export async function listBranches(path: string): Promise<BranchSelection> {
  const folder = realFolder(path);
  const isWorkTree = await git(folder, "rev-parse", "--is-inside-work-tree").catch(() => "");
  if (isWorkTree.trim() !== "true") return noRepository;
  const [branch, commit, refs, worktrees] = await Promise.all([
    // Fails while no branch is checked out, and the next one before the first commit.
    git(folder, "symbolic-ref", "--quiet", "--short", "HEAD").catch(() => ""),
    git(folder, "rev-parse", "--short", "HEAD").catch(() => ""),
    git(folder, "for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads"),
    git(folder, "worktree", "list", "--porcelain", "-z"),
  ]);
  const current = branch.trim();
  const branches = refs.split("\n").filter(Boolean);
  if (current && !branches.includes(current)) branches.unshift(current);
  return {
    repository: true,
    current: current || commit.trim() || null,
    detached: !current,
    branches,
    worktrees: readWorktrees(worktrees),
  };
}

function readWorktrees(listing: string): Worktree[] {
  const worktrees: Worktree[] = [];
  for (const field of listing.split("\0")) {
    const [word = ""] = field.split(" ", 1);
    const rest = field.slice(word.length + 1);
    if (word === "worktree") {
      worktrees.push({ cwd: rest, branch: null, detached: false, locked: false, prunable: false });
    }
    const last = worktrees.at(-1);
    if (!last) continue;
    if (word === "branch") last.branch = rest.replace(/^refs\/heads\//, "");
    if (word === "detached" || word === "locked" || word === "prunable") last[word] = true;
  }
  return worktrees;
}

/**
 * Shows a branch: in the folder itself, or where another worktree has it checked out already.
 * `beforeSwitch` may refuse to change the folder.
 */
export async function switchBranch(
  path: string,
  branch: string,
  beforeSwitch?: () => Promise<void>,
): Promise<BranchSelection> {
  const folder = realFolder(path);
  const now = await listBranches(folder);
  const isKnown = typeof branch === "string" && now.branches.includes(branch);
  if (!now.repository || !isKnown || branch.startsWith("-")) throw new GitFailure("branch");
  if (!now.detached && now.current === branch) return { ...now, cwd: folder };

  const owner = now.worktrees?.find((worktree) => worktree.branch === branch);
  if (owner) return findInWorktree(folder, branch, owner);
  await beforeSwitch?.();
  await changeWithGit(folder, "switch", "--no-guess", branch).catch(failAsGit);
  return { ...(await listBranches(folder)), cwd: folder };
}

/** The same place in the other worktree. */
async function findInWorktree(
  folder: string,
  branch: string,
  { cwd, prunable }: Worktree,
): Promise<BranchSelection> {
  try {
    if (prunable) throw new Error("The worktree is gone.");
    const target = folderIn(cwd, relative(await worktreeRoot(folder), folder));
    const [own, other] = await Promise.all([repositoryOf(folder), repositoryOf(target)]);
    const selection = await listBranches(target);
    const showsBranch = !selection.detached && selection.current === branch;
    if (own !== other || !showsBranch) throw new Error("The worktree has changed.");
    return { ...selection, cwd: target };
  } catch (error) {
    throw new GitFailure("worktree", error);
  }
}

/** Makes a branch that begins where the folder stands, in a new worktree at `destination`. */
export async function createWorktree(
  path: string,
  destination: string,
  branch: string,
): Promise<BranchSelection> {
  const folder = realFolder(path);
  const isName = typeof branch === "string" && branch !== "" && branch === branch.trim();
  if (!isName || branch.startsWith("-") || !isAbsolute(destination)) throw new GitFailure("branch");
  const subfolder = relative(await worktreeRoot(folder), folder);
  if (subfolder) {
    const object = `HEAD:${subfolder.split(sep).join("/")}`;
    const type = await git(folder, "cat-file", "-t", object).catch(() => "");
    if (type.trim() !== "tree") throw new GitFailure("folder");
  }
  await git(folder, "check-ref-format", "--branch", branch).catch(failAsGit);
  const adding = ["worktree", "add", "--no-track", "-b", branch, destination, "HEAD"];
  await changeWithGit(folder, ...adding).catch(failAsGit);
  const target = folderIn(destination, subfolder);
  return { ...(await listBranches(target)), cwd: target };
}

export async function worktreeRoot(folder: string): Promise<string> {
  const top = await git(folder, "rev-parse", "--show-toplevel").catch((error: unknown) => {
    throw new GitFailure("folder", error);
  });
  return realFolder(top.trim());
}

/**
 * Where the repository of a worktree lies, if not in the folder itself: whoever works in the folder
 * must be able to read it.
 */
export async function repositoryFolder(folder: string): Promise<string | undefined> {
  const repository = await repositoryOf(folder).catch(() => undefined);
  return repository && !isInside(realFolder(folder), repository) ? repository : undefined;
}

async function repositoryOf(folder: string): Promise<string> {
  const common = await git(folder, "rev-parse", "--git-common-dir");
  return realpathSync(resolve(folder, common.trim()));
}

function folderIn(worktree: string, subfolder: string): string {
  const root = realFolder(worktree);
  const folder = realFolder(resolve(root, subfolder));
  if (folder !== root && !isInside(root, folder)) throw new GitFailure("worktree");
  return folder;
}

/** The real path of a folder that exists. */
export function realFolder(path: string): string {
  try {
    if (isAbsolute(path) && statSync(path).isDirectory()) return realpathSync(path);
  } catch (error) {
    throw new GitFailure("folder", error);
  }
  throw new GitFailure("folder");
}

function failAsGit(error: unknown): never {
  throw gitFailure(error);
}

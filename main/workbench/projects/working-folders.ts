import { randomUUID } from "node:crypto";
import { mkdirSync, realpathSync, statSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import type { ChatSummary } from "@zundra/protocol/records/chat";
import type { BranchSelection } from "@zundra/protocol/records/git";
import type { ProjectRecord } from "@zundra/protocol/records/projects";
import { UserError } from "@zundra/protocol/user-error";
import { textStart } from "@zundra/protocol/values";
import { settlesWithin } from "@zundra/system/limits";
import { isWithin } from "../../files/inside.ts";
import { realPathOf } from "../../files/real-path.ts";
import { GitFailure } from "../git/git.ts";
import { createWorktree, listBranches, switchBranch, worktreeRoot } from "./branches.ts";

/** How long the program waits for changes of folders when it ends. A repository's hook may never end. */
const changesLimitMs = 45_000;

export interface WorkingFoldersOptions {
  root: string;
  workspaceDirectory: string;
  /** All chats, archived ones too. */
  chats: () => readonly ChatSummary[];
  isBusy: (chatId: string) => boolean;
  /** All projects but removed ones. */
  projects: () => readonly ProjectRecord[];
  /** That the user shares with chats of the cloud. */
  sharedFolders?: (() => readonly string[]) | undefined;
  /** Makes a folder a project, and tells. One that is known keeps its name. */
  addProject: (folder: string, name?: string) => ProjectRecord;
}

/** The folders that a page may name at all, and the branches that they show. */
export class WorkingFolders {
  readonly #options: WorkingFoldersOptions;
  readonly #changes = new Set<Promise<unknown>>();

  constructor(options: WorkingFoldersOptions) {
    this.#options = options;
  }

  /** The real path of a folder that belongs to a project or a chat. */
  readonly workspaceRoot = (path: string): string => {
    const folder = typeof path === "string" && isAbsolute(path) ? realPathOf(path) : undefined;
    const isFolder = folder && statSync(folder, { throwIfNoEntry: false })?.isDirectory();
    if (!folder || !isFolder || !this.#isKnown(path, folder))
      throw new UserError("error.gitFolder");
    return folder;
  };

  branches(path: string): Promise<BranchSelection> {
    return this.#inFolder(path, listBranches);
  }

  switchBranch(path: string, branch: string): Promise<BranchSelection> {
    return this.#change(path, async (folder) => {
      const selection = await switchBranch(folder, branch, () => this.#refuseWhileInUse(folder));
      return selection.cwd === folder ? selection : this.#asProject(selection);
    });
  }

  createWorktree(path: string, branch: string): Promise<BranchSelection> {
    return this.#change(path, async (folder) => {
      const worktrees = join(this.#options.root, "worktrees");
      mkdirSync(worktrees, { recursive: true, mode: 0o700 });
      const place = join(realpathSync(this.#options.root), "worktrees");
      if (realpathSync(worktrees) !== place) throw new GitFailure("folder");
      const name = `${folderNameOf(branch)}-${randomUUID().slice(0, 8)}`;
      const selection = await createWorktree(folder, join(worktrees, name), branch);
      return this.#asProject(selection, this.#nameOf(folder, selection) + mark(branch));
    });
  }

  /** Git that ends half-way leaves a broken tree, so it goes on to its end. */
  async stop(): Promise<void> {
    await settlesWithin(Promise.allSettled(this.#changes), changesLimitMs);
  }

  #change(path: string, work: (folder: string) => Promise<BranchSelection>) {
    const change = this.#inFolder(path, work).finally(() => this.#changes.delete(change));
    this.#changes.add(change);
    return change;
  }

  async #inFolder<Result>(path: string, work: (folder: string) => Promise<Result>) {
    let folder: string;
    try {
      folder = this.workspaceRoot(path);
    } catch (error) {
      throw new GitFailure("folder", error);
    }
    return work(folder);
  }

  #asProject(selection: BranchSelection, name?: string): BranchSelection {
    return { ...selection, project: this.#options.addProject(selection.cwd as string, name) };
  }

  /** Of a worktree without the branch that it was made for. */
  #nameOf(folder: string, { worktrees = [] }: BranchSelection): string {
    const project = this.#options.projects().find(({ cwd }) => realPathOf(cwd) === folder);
    const name = project?.name ?? basename(folder);
    const own = worktrees.findLast(({ cwd }) => isWithin(cwd, folder));
    const end = mark(own?.branch ?? "");
    return name.endsWith(end) ? name.slice(0, -end.length) : name;
  }

  #isKnown(path: string, folder: string): boolean {
    const { chats, projects, sharedFolders, workspaceDirectory } = this.#options;
    const workspaces = realPathOf(workspaceDirectory);
    if (workspaces && isWithin(workspaces, folder)) return true;
    if (sharedFolders?.().includes(folder)) return true;
    const isSame = ({ cwd }: { cwd?: string | undefined }) => cwd === path || cwd === folder;
    return projects().some(isSame) || chats().some((chat) => hasFolder(chat) && isSame(chat));
  }

  async #refuseWhileInUse(folder: string): Promise<void> {
    const root = await worktreeRoot(folder);
    const isInRoot = (path: string) => {
      const real = realPathOf(path);
      return real !== undefined && isWithin(root, real);
    };
    const { chats, isBusy } = this.#options;
    const isAtWork = chats().some(({ id, cwd, additionalDirectories = [] }) => {
      if (!isBusy(id)) return false;
      return [...(cwd ? [cwd] : []), ...additionalDirectories].some(isInRoot);
    });
    if (isAtWork) throw new GitFailure("busy");
  }
}

const hasFolder = ({ scope }: ChatSummary) => scope === "folder" || scope === "scratch";

/** What tells a branch's project from that of its repository. */
const mark = (branch: string) => ` (${branch.split("/").at(-1)})`;

function folderNameOf(branch: unknown): string {
  const name = typeof branch === "string" ? (branch.split("/").at(-1) ?? "") : "";
  const safe = textStart(name.replace(/[^\p{L}\p{N}._-]/gu, "-"), 60);
  return safe || "worktree";
}

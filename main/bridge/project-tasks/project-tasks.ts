import { lstatSync, mkdirSync, realpathSync } from "node:fs";
import { basename, join } from "node:path";
import type { BridgeRequest } from "@zundra/protocol/bridge";
import type { BranchSelection } from "@zundra/protocol/records/git";
import { textOf } from "@zundra/protocol/values";
import { createWorktree, listBranches, switchBranch } from "../../workbench/projects/branches.ts";
import { BridgeError, type FileWorker, type MountGrant } from "../context.ts";
import { oneByOne } from "../../one-by-one.ts";
import { commandEnvironment, type CommandResult, runCommand } from "../run-command.ts";
import { describeProjectTask, type TaskDeclaration } from "./task-declaration.ts";

/** A task ends so long before nobody waits for it any more. */
const spareMs = 500;

export interface ProjectTasksOptions {
  /** Where the previews of a folder's projects are served. */
  ports: (folder: string) => number[];
  /** A worker for one search. */
  openFiles: (mount: MountGrant) => FileWorker;
  /** By the service's clock. */
  now: () => number;
}

interface RunningTask {
  root: string;
  stop: () => void;
}

/** Runs the project's own tasks in a mounted folder: scripts and tools, branches, searches. */
export class BridgeProjectTasks {
  readonly #options: ProjectTasksOptions;
  readonly #running = new Map<string, RunningTask>();
  /** Each search has a process of its own, so only as many as there are lines here go on at once. */
  readonly #searchLines = Array.from({ length: 4 }, () => oneByOne());
  #searches = 0;

  constructor(options: ProjectTasksOptions) {
    this.#options = options;
  }

  /** `approved` is the digest of what was described to whoever agreed to a command. */
  async run(
    mount: MountGrant,
    request: BridgeRequest,
    signal: AbortSignal,
    approved?: string,
  ): Promise<unknown> {
    const { root, policy } = mount;
    if (realpathSync(root) !== root || policy === "bridge-only") throw new BridgeError("scope");
    signal.throwIfAborted();
    const { method, params } = request;
    switch (method) {
      case "bridge.exec.describe": {
        const { sha, commands } = await describeProjectTask(root, request);
        return { sha256: sha, commands };
      }
      case "bridge.exec.run":
        return this.#runTask(root, request, signal, approved);
      case "bridge.exec.cancel":
        return this.#cancel(root, textOf(params.executionId));
      case "bridge.preview.ports":
        return { ports: this.#options.ports(root).filter((port) => port > 0 && port < 65_536) };
      case "bridge.git.branches":
        return tellBranches(root, await listBranches(root));
      case "bridge.git.switch":
        return tellBranches(root, await switchBranch(root, textOf(params.branch)));
      case "bridge.git.worktree":
        return tellBranches(root, await addWorktree(root, params.branch));
      case "bridge.fs.search": {
        const line = this.#searchLines[this.#searches++ % this.#searchLines.length]!;
        return line(() => this.#search(mount, request, signal));
      }
      default:
        throw new BridgeError("unavailable");
    }
  }

  async #runTask(
    root: string,
    request: BridgeRequest,
    signal: AbortSignal,
    approved: string | undefined,
  ): Promise<CommandResult> {
    const task = await describeProjectTask(root, request);
    if (task.sha !== approved) throw new BridgeError("conflict");
    const cancelled = new AbortController();
    const stop = () => cancelled.abort();
    const timer = setTimeout(stop, Math.max(1, this.#timeLeft(request))).unref();
    this.#running.set(request.requestId, { root, stop });
    try {
      return await runCommand(...commandLine(task), {
        cwd: task.cwd,
        env: {
          ...commandEnvironment(),
          npm_config_audit: "false",
          npm_config_fund: "false",
        },
        isCommandLine: needsInterpreter(task),
        signal: AbortSignal.any([signal, cancelled.signal]),
      });
    } finally {
      clearTimeout(timer);
      this.#running.delete(request.requestId);
    }
  }

  #cancel(root: string, executionId: string): { cancelled: true } {
    const task = this.#running.get(executionId);
    if (task?.root !== root) throw new BridgeError("scope");
    task.stop();
    return { cancelled: true };
  }

  /** The worker looks at everything, so that nobody else waits for it. */
  async #search(mount: MountGrant, request: BridgeRequest, signal: AbortSignal): Promise<unknown> {
    signal.throwIfAborted();
    const { query, regex, directory } = request.params;
    if (typeof query !== "string" || query === "") throw new BridgeError("scope");
    const files = this.#options.openFiles(mount);
    const close = () => void files.close();
    signal.addEventListener("abort", close);
    try {
      const withinMs = Math.max(1, this.#timeLeft(request));
      return await files.call("search", {
        query,
        regex: regex === true,
        ...(typeof directory === "string" && { directory }),
        withinMs,
      });
    } finally {
      signal.removeEventListener("abort", close);
      await files.close();
    }
  }

  #timeLeft({ deadlineMs }: BridgeRequest): number {
    return deadlineMs - this.#options.now() - spareMs;
  }
}

const windowsScripts: ReadonlySet<string> = new Set(["npm", "pnpm", "yarn", "npx", "tsc"]);
const needsInterpreter = ({ program }: TaskDeclaration) =>
  process.platform === "win32" && windowsScripts.has(program);

/** On Windows, some of the programs are scripts of its command interpreter. */
function commandLine(task: TaskDeclaration): [program: string, args: readonly string[]] {
  const { program, args } = task;
  if (!needsInterpreter(task)) return [program, args];
  const system = join(process.env.SystemRoot ?? String.raw`C:\Windows`, "System32");
  const words = [`${program}.cmd`, ...args].map((word) => `"${word}"`);
  return [join(system, "cmd.exe"), ["/d", "/s", "/c", `"${words.join(" ")}"`]];
}

/** In the folder itself, where the service can reach it once the user has mounted it. */
async function addWorktree(root: string, branch: unknown): Promise<BranchSelection> {
  const isName =
    typeof branch === "string" &&
    /^[a-z\d][\w./-]{0,95}$/.test(branch) &&
    branch.split("/").every((part) => !/^\.{0,2}$/.test(part));
  if (!isName) throw new BridgeError("scope");
  const folder = join(root, ".worktrees");
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!lstatSync(folder).isDirectory() || realpathSync(folder) !== folder) {
    throw new BridgeError("scope");
  }
  return createWorktree(root, join(folder, branch.replaceAll("/", "-")), branch);
}

/** Folders of this computer are told by their names alone. */
function tellBranches(root: string, selection: BranchSelection) {
  const { repository, current, detached, branches, worktrees, cwd } = selection;
  return {
    repository,
    current,
    detached,
    branches,
    ...(worktrees && {
      worktrees: worktrees.map(({ cwd: folder, branch, locked, prunable }) => ({
        folder: basename(folder),
        branch,
        locked,
        prunable,
      })),
    }),
    ...(cwd !== undefined && cwd !== root && { requiresDesktopMount: true }),
  };
}

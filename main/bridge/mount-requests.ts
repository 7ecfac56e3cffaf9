import type { BridgeRequest } from "@zundra/protocol/bridge";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { Clock } from "@zundra/system/clock";
import type { ActiveRequests } from "./active-requests.ts";
import type { CloudApprovals } from "./approvals.ts";
import type { BridgeLine } from "./bridge-line.ts";
import {
  type BridgeContext,
  BridgeError,
  type FolderSync,
  isShared,
  type LiveMount,
} from "./context.ts";
import { serveFileRequest } from "./file-requests.ts";
import type { LocalGrants } from "./local-grants.ts";
import type { Mounts } from "./mounts.ts";
import type { BridgeProjectTasks } from "./project-tasks/project-tasks.ts";
import { describeProjectTask, mayRunUnasked } from "./project-tasks/task-declaration.ts";
import { longestDeadlineMs } from "./request-routing.ts";
import type { BridgeServices } from "./services.ts";

/** So many answers are held for each folder. */
const mostAnswers = 2048;
/** Characters, or rows. What is longer was only read, and can be read again: all together they would fill the memory. */
const longestHeld = 64 * 1024;
const mostRowsHeld = 500;
/** For how long an answer is kept after its deadline. */
const afterDeadlineMs = 100;

export interface MountRequestsOptions {
  context: BridgeContext;
  clock: Clock;
  mounts: Mounts;
  grants: LocalGrants;
  active: ActiveRequests;
  approvals: CloudApprovals;
  tasks: BridgeProjectTasks;
  /** Missing until the user has agreed to more than files. */
  services: () => BridgeServices | undefined;
  sync: () => FolderSync | undefined;
}

/** What a request does with a folder. */
interface MethodRule {
  /** Whether the user is asked, unless they have agreed in the cloud already. */
  asks: "never" | "always" | "by permission" | "by risk";
  by: "files" | "tasks";
  /** Reaches further than files, so it waits for the user's yes on this computer. */
  needsYes?: true;
  /** Also in folders that may only be read. */
  readOnly?: true;
}

const rules: ReadonlyMap<string, MethodRule> = new Map<string, MethodRule>([
  ["bridge.fs.read", { asks: "never", by: "files", readOnly: true }],
  ["bridge.fs.read-range", { asks: "never", by: "files", readOnly: true }],
  ["bridge.fs.list", { asks: "never", by: "files" }],
  ["bridge.fs.write", { asks: "by permission", by: "files" }],
  ["bridge.fs.remove", { asks: "by permission", by: "files" }],
  ["bridge.fs.search", { asks: "never", by: "tasks" }],
  ["bridge.git.branches", { asks: "never", by: "tasks" }],
  ["bridge.preview.ports", { asks: "never", by: "tasks" }],
  ["bridge.exec.describe", { asks: "never", by: "tasks", needsYes: true }],
  ["bridge.exec.run", { asks: "by risk", by: "tasks", needsYes: true }],
  ["bridge.exec.cancel", { asks: "always", by: "tasks", needsYes: true }],
  ["bridge.git.switch", { asks: "always", by: "tasks", needsYes: true }],
  ["bridge.git.worktree", { asks: "always", by: "tasks", needsYes: true }],
]);

/** Serves what the service wants of one mounted folder, as far as its owner allows. */
export class MountRequests {
  readonly #options: MountRequestsOptions;
  readonly #answers = new WeakMap<LiveMount, Map<string, Promise<unknown>>>();
  readonly #running = new Set<Promise<unknown>>();

  constructor(options: MountRequestsOptions) {
    this.#options = options;
  }

  /** How many are being served. */
  get size(): number {
    return this.#running.size;
  }

  /** All that have begun are over. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.#running);
  }

  /** Works once on each request, however often it comes. */
  async answer(mount: LiveMount, request: BridgeRequest, line: BridgeLine): Promise<unknown> {
    const { context, clock, mounts } = this.#options;
    const { requestId, method, chatId } = request;
    const leftMs = request.deadlineMs - context.now();
    const isInTime = leftMs > 0 && leftMs <= longestDeadlineMs;
    if (request.leaseId !== line.leaseId || !isInTime) throw new BridgeError("scope");
    if (method === "bridge.sync.barrier") return this.#waitForSync(mount);

    mounts.admit(mount, chatId);
    const answers = this.#answersOf(mount);
    const known = answers.get(requestId);
    if (known) return known;
    if (answers.size >= mostAnswers) throw new BridgeError("unavailable");
    const answer = this.#serve(mount, request, line);
    answers.set(requestId, answer);
    this.#running.add(answer);
    clock.after(leftMs + afterDeadlineMs, () => answers.delete(requestId));
    try {
      const result = await answer;
      if (isLong(result)) answers.delete(requestId);
      return result;
    } finally {
      this.#running.delete(answer);
    }
  }

  #answersOf(mount: LiveMount): Map<string, Promise<unknown>> {
    const answers = this.#answers.get(mount) ?? new Map<string, Promise<unknown>>();
    this.#answers.set(mount, answers);
    return answers;
  }

  async #waitForSync({ record }: LiveMount): Promise<unknown> {
    try {
      if (isShared(record)) await this.#options.sync()?.run(record.id);
    } catch (error) {
      throw new BridgeError("unavailable", { cause: error });
    }
    return { revision: record.base };
  }

  async #serve(mount: LiveMount, request: BridgeRequest, line: BridgeLine): Promise<unknown> {
    const { path, directory } = request.params;
    const place = path ?? directory;
    if (typeof place === "string" && place.startsWith("@context/")) {
      return this.#serveGrant(request, line);
    }
    const rule = rules.get(request.method);
    if (!rule) throw new BridgeError("unavailable");
    if (mount.record.policy === "bridge-only" && !rule.readOnly) throw new BridgeError("scope");
    this.#expectYes(rule);

    const task =
      rule.asks === "by risk" ? await describeProjectTask(mount.record.root, request) : undefined;
    const wanted = request.params.packageSha256;
    if (task && wanted !== undefined && wanted !== task.sha) throw new BridgeError("conflict");
    const isDescribed = !task || wanted === task.sha;
    const isApproved = request.cloudApproved === true && isDescribed;
    const isFree =
      rule.asks === "never" ||
      (rule.asks === "by permission" && /^(?:edit|full)$/.test(request.permission ?? "")) ||
      (task !== undefined && (await mayRunUnasked(mount.record.root, task)));
    if (!isApproved && !isFree) await this.#ask(request, line);
    this.#expectOpen(mount, request, line);
    // Taken back while the user was asked elsewhere, it doesn't count any more.
    this.#expectYes(rule);
    return rule.by === "files"
      ? this.#serveFile(mount, request)
      : this.#runTask(mount, request, line, task?.sha);
  }

  #expectYes({ needsYes }: MethodRule): void {
    if (needsYes && !this.#options.services()) throw new BridgeError("offline");
  }

  /** What the chat was given beside its folder. It may only be read. */
  async #serveGrant(request: BridgeRequest, line: BridgeLine): Promise<unknown> {
    const { grants, tasks } = this.#options;
    if (request.method !== "bridge.fs.search") return grants.serve(request);
    const { mount, directory } = grants.folderOf(request);
    const search = { ...request, params: { ...request.params, directory } };
    return this.#inTime(request, line, (signal) => tasks.run(mount, search, signal));
  }

  async #ask({ chatId, turnId, method, params }: BridgeRequest, line: BridgeLine): Promise<void> {
    const toolName = method.replace(/^bridge\./, "");
    const question = { chatId, turnId, toolName, input: params };
    const isApproved = await this.#options.approvals.ask(line, question);
    if (!isApproved) throw new BridgeError("denied");
  }

  /** The answer may have taken its time. */
  #expectOpen(mount: LiveMount, { leaseId, deadlineMs }: BridgeRequest, line: BridgeLine): void {
    const isLate = deadlineMs <= this.#options.context.now();
    if (mount.closed || leaseId !== line.leaseId || isLate) throw new BridgeError("expired");
  }

  async #serveFile(mount: LiveMount, request: BridgeRequest): Promise<unknown> {
    const { chatId, turnId, method, params } = request;
    const { root, policy } = mount.record;
    const work = () => serveFileRequest(this.#options.context, mount, request);
    const recorder = this.#options.services()?.localTurns?.fileChange;
    const changes = method === "bridge.fs.write" || method === "bridge.fs.remove";
    if (!changes || !recorder || policy !== "local") return work();
    const changed = await recorder({ chatId, turnId, root, path: textOf(params.path) });
    const result = await work();
    await changed();
    return result;
  }

  async #runTask(
    { record }: LiveMount,
    request: BridgeRequest,
    line: BridgeLine,
    approved?: string,
  ): Promise<unknown> {
    const { tasks, services } = this.#options;
    const work = () =>
      this.#inTime(request, line, (signal) => tasks.run(record, request, signal, approved));
    const recorder = services()?.localTurns?.command;
    const isCommand = request.method === "bridge.exec.run";
    if (!isCommand || !recorder || record.policy !== "local") return work();
    const { chatId, turnId } = request;
    const changed = await recorder({ chatId, turnId, root: record.root });
    try {
      return await work();
    } finally {
      await changed();
    }
  }

  #inTime<Result>(
    { requestId, deadlineMs }: BridgeRequest,
    { ended }: BridgeLine,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const withinMs = Math.max(1, deadlineMs - this.#options.context.now());
    return this.#options.active.run(requestId, { ended, withinMs }, work);
  }
}

function isLong(result: unknown): boolean {
  if (Array.isArray(result)) return result.length > mostRowsHeld;
  return isRecord(result) && textOf(result.data).length > longestHeld;
}

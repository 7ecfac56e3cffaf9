import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import type {
  AgentAppPlan,
  AgentAppProgress,
  AgentAppResult,
  AgentAppState,
} from "@zundra/protocol/records/updates";
import { type Clock, systemClock } from "@zundra/system/clock";
import { CancelledError } from "@zundra/system/limits";
import {
  type AgentAppId,
  agentAppIds,
  agentApps,
  appState,
  type AppSnapshot,
  hasSameProcesses,
  isSameApp,
} from "./app-snapshot.ts";

/** What looks at the apps and asks them. It never ends one by force. */
export interface AppDriver {
  inspect(target: AgentAppId, signal: AbortSignal): Promise<AppSnapshot>;
  /** True when the app got the request; it may still ask the user, or stay. */
  requestQuit(app: AppSnapshot, signal: AbortSignal): Promise<boolean>;
  /** True when it has closed in time. */
  waitForExit(app: AppSnapshot, timeoutMs: number, signal: AbortSignal): Promise<boolean>;
  open(app: AppSnapshot, signal: AbortSignal): Promise<boolean>;
}

type Blocker = AgentAppPlan["blockers"][number];
type Action = AgentAppPlan["action"];

export interface AppLifecycleOptions {
  driver: AppDriver;
  /** Why the program itself needs an app as it is. */
  blockers: (target: AgentAppId, action: Action) => Blocker[] | Promise<Blocker[]>;
  clock?: Clock;
}

interface KeptPlan {
  shown: AgentAppPlan;
  target: AgentAppId;
  snapshot: AppSnapshot | undefined;
  expiresAt: number;
}

const planLifeMs = 120_000;
const quitMs = 45_000;
const mostPlans = 50;
const closing = "App controls are closing with Zundra.";

/** How an action ends before it was done. */
class Ending extends Error {
  readonly status: AgentAppResult["status"];

  constructor(status: AgentAppResult["status"], message: string) {
    super(message);
    this.status = status;
  }
}

/** Opens and restarts the agents' own desktop apps, each time as a plan has shown it and not otherwise. */
export class AppLifecycle extends EventEmitter<{ progress: [AgentAppProgress] }> {
  readonly #options: AppLifecycleOptions;
  readonly #clock: Clock;
  readonly #plans = new Map<string, KeptPlan>();
  readonly #busy = new Set<AgentAppId>();
  readonly #operations = new Map<AbortController, Promise<unknown>>();
  #isStopping = false;

  constructor(options: AppLifecycleOptions) {
    super();
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  get isOperating(): boolean {
    return this.#busy.size > 0;
  }

  list(): Promise<AgentAppState[]> {
    return Promise.all(agentAppIds.map((target) => this.inspect(target)));
  }

  async inspect(target: AgentAppId): Promise<AgentAppState> {
    return appState(target, await this.#look(target));
  }

  async plan(id: string, action: string): Promise<AgentAppPlan> {
    if (!Object.hasOwn(agentApps, id)) throw new Error("Choose an installed agent app.");
    if (action !== "open" && action !== "restart") throw new Error("Choose Open or Restart.");
    if (this.#isStopping) throw new Error(closing);
    const target = id as AgentAppId;
    const name = agentApps[target];
    const snapshot = await this.#look(target);
    const state = appState(target, snapshot);
    const blockers = await this.#blockersOf(target, action, snapshot);
    const isRestart = action === "restart" && state.running === true;
    const expiresAt = this.#clock.now() + planLifeMs;
    const shown: AgentAppPlan = {
      id: randomUUID(),
      target,
      name,
      action,
      canExecute: blockers.length === 0,
      state,
      blockers,
      expiresAt: new Date(expiresAt).toISOString(),
      title: `${isRestart ? "Restart" : "Open"} ${name}`,
      description: isRestart
        ? `${name} will be asked to close normally, then opened again. Save your work first. If it needs your attention or you cancel closing, Zundra will leave it open.`
        : `${name} will open normally. Any existing app session will be kept.`,
    };
    if (this.#isStopping) throw new Error(closing);
    this.#forgetPlans();
    this.#plans.set(shown.id, { shown, target, snapshot, expiresAt });
    return structuredClone(shown);
  }

  async execute(planId: string): Promise<AgentAppResult> {
    if (this.#isStopping) throw new Error(closing);
    const plan = this.#plans.get(planId);
    if (!plan) throw new Error("This app action is no longer available. Choose the action again.");
    this.#plans.delete(planId);
    const { target } = plan;
    const name = agentApps[target];
    const { status, message } = await this.#owned((signal) => this.#perform(plan, signal)).catch(
      (error: unknown) => {
        if (error instanceof Ending) return error;
        const text =
          "The app action could not finish. Your app was not force-quit. Check it before trying again.";
        return new Ending("unavailable", text);
      },
    );
    return { target, name, status, message, state: await this.inspect(target) };
  }

  /** Settles when nothing waits for an app any more. An app that was asked to close may still do so. */
  async stop(): Promise<void> {
    this.#isStopping = true;
    this.#plans.clear();
    const reason = new CancelledError("The app action was cancelled.");
    for (const controller of this.#operations.keys()) controller.abort(reason);
    await Promise.allSettled(this.#operations.values());
  }

  /** After a quit that failed. */
  resume(): void {
    this.#isStopping = false;
  }

  async #perform(plan: KeptPlan, signal: AbortSignal): Promise<Ending> {
    const { shown, target, snapshot } = plan;
    const name = agentApps[target];
    if (plan.expiresAt < this.#clock.now()) {
      throw new Ending("changed", "This app action expired. Review it again before continuing.");
    }
    if (!shown.canExecute || !snapshot) {
      throw new Ending("blocked", shown.blockers[0]?.message ?? "This app action is unavailable.");
    }
    if (this.#busy.has(target)) throw new Ending("blocked", inProgress(name));
    this.#busy.add(target);
    let wasAsked = false;
    try {
      return await this.#act(plan, snapshot, signal, () => (wasAsked = true));
    } catch (error) {
      if (!signal.aborted) throw error;
      const message = wasAsked
        ? "Waiting was cancelled. The app may still close; open it normally when you are ready."
        : "The app action was cancelled.";
      throw new Ending("cancelled", message);
    } finally {
      this.#busy.delete(target);
    }
  }

  async #act(
    { shown, target }: KeptPlan,
    reviewed: AppSnapshot,
    signal: AbortSignal,
    asked: () => void,
  ): Promise<Ending> {
    const { driver, blockers } = this.#options;
    const name = agentApps[target];
    const tell = (stage: AgentAppProgress["stage"], message: string) =>
      this.emit("progress", { target, stage, message });

    tell("checking", `Checking ${name} before continuing…`);
    const app = await driver.inspect(target, signal);
    if (!isSameApp(app, reviewed) || !hasSameProcesses(app, reviewed)) {
      const message = `${name} changed since this action was reviewed. Review its current state and try again.`;
      throw new Ending("changed", message);
    }
    const [blocker] = await blockers(target, shown.action);
    if (blocker) throw new Ending("blocked", blocker.message);
    if (app.otherRunningCopies) {
      const message = `Another copy of ${name} is open. Close the extra copy first.`;
      throw new Ending("blocked", message);
    }
    const wasRunning = app.processes.length > 0;
    if (wasRunning && shown.action === "open") {
      throw new Ending("already-open", `${name} is already open. Its existing session was kept.`);
    }
    if (wasRunning) await this.#close(app, signal, tell, asked);

    tell("opening", `Opening ${name}…`);
    if (!(await driver.open(app, signal))) {
      const message = `${name} could not be opened. Open it normally and try again.`;
      throw new Ending("unavailable", message);
    }
    const opened = await driver.inspect(target, signal);
    if (!isSameApp(opened, app) || opened.processes.length === 0) {
      const message = `${name} did not finish opening. Check the app and try again.`;
      throw new Ending("unavailable", message);
    }
    const message = wasRunning ? `${name} restarted normally.` : `${name} is open.`;
    tell("complete", message);
    return new Ending(wasRunning ? "restarted" : "opened", message);
  }

  /** Leaves the app open when it or its user doesn't want to close. */
  async #close(
    app: AppSnapshot,
    signal: AbortSignal,
    tell: (stage: AgentAppProgress["stage"], message: string) => void,
    asked: () => void,
  ): Promise<void> {
    const { driver } = this.#options;
    const { name, target } = app;
    tell("requesting-close", `Asking ${name} to close normally…`);
    if (await driver.requestQuit(app, signal)) {
      asked();
    } else {
      const now = await driver.inspect(target, signal);
      const isThere = app.processes.some(({ pid, launchedAt }) =>
        now.processes.some((other) => other.pid === pid && other.launchedAt === launchedAt),
      );
      if (isThere) {
        const message = `${name} stayed open. Save your work or finish closing it, then try again.`;
        throw new Ending("not-closed", message);
      }
    }
    tell(
      "waiting-for-close",
      `Waiting for ${name} to close. Check the app for any save or confirmation dialog.`,
    );
    if (!(await driver.waitForExit(app, quitMs, signal))) {
      const message = `${name} is still open. Save your work or finish closing it, then try again.`;
      throw new Ending("not-closed", message);
    }
    const closed = await driver.inspect(target, signal);
    if (!isSameApp(closed, app)) {
      const message = `${name} changed while closing. It was left closed so you can review the new version.`;
      throw new Ending("changed", message);
    }
    if (closed.processes.length > 0) {
      const message = `${name} is open again. The new session was left running.`;
      throw new Ending("already-open", message);
    }
  }

  async #blockersOf(
    target: AgentAppId,
    action: Action,
    snapshot: AppSnapshot | undefined,
  ): Promise<Blocker[]> {
    const name = agentApps[target];
    const { message } = appState(target, snapshot);
    const found: Blocker[] = [];
    if (!snapshot) found.push({ code: "component-unavailable", message });
    else if (!snapshot.installed) found.push({ code: "not-installed", message });
    if (snapshot?.otherRunningCopies) {
      const text = `More than one copy of ${name} is open. Close the extra copies before restarting.`;
      found.push({ code: "multiple-copies", message: text });
    }
    if (this.#busy.has(target)) found.push({ code: "busy", message: inProgress(name) });
    try {
      return [...found, ...(await this.#options.blockers(target, action))];
    } catch {
      const text = "Current activity could not be checked. Try again before closing the app.";
      return [...found, { code: "activity-unavailable", message: text }];
    }
  }

  /** Nothing when the helper can't tell. */
  async #look(target: AgentAppId): Promise<AppSnapshot | undefined> {
    try {
      return await this.#owned((signal) => this.#options.driver.inspect(target, signal));
    } catch {
      return undefined;
    }
  }

  async #owned<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    if (this.#isStopping) throw new Error(closing);
    const controller = new AbortController();
    const operation = work(controller.signal);
    this.#operations.set(controller, operation);
    try {
      return await operation;
    } finally {
      this.#operations.delete(controller);
    }
  }

  #forgetPlans(): void {
    for (const [id, { expiresAt }] of this.#plans) {
      if (expiresAt < this.#clock.now() || this.#plans.size > mostPlans) this.#plans.delete(id);
    }
  }
}

const inProgress = (name: string) => `${name} already has an app action in progress.`;

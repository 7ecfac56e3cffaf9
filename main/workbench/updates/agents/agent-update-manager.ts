import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { compatibilityFor } from "@zundra/gateway/compatibility";
import type {
  AgentUpdateInfo,
  AgentUpdateOperation,
  AgentUpdatePlan,
} from "@zundra/protocol/records/updates";
import { type Clock, systemClock } from "@zundra/system/clock";
import { CancelledError, settlesWithin } from "@zundra/system/limits";
import { isBeingInstalled, useOf } from "./activity.ts";
import { bringBack, isHalfThere } from "./bring-back.ts";
import type { Inspection } from "./inspection.ts";
import type { Installation } from "./installation.ts";
import { runInstaller } from "./installer.ts";
import { latestRelease } from "./latest-release.ts";
import { checkedTarget, targetIds, targetOf, type UpdateTargetId } from "./targets.ts";
import { isOver, type UpdateOutcome, UpdateRun, type UpdateRunOptions } from "./update-run.ts";
import { planTexts, updateRow, updateSteps } from "./update-rows.ts";
import type { KeptPlan } from "./kept-plan.ts";

export interface AgentUpdateOptions extends Omit<UpdateRunOptions, "inspect" | "useOf"> {
  inspection: Pick<Inspection, "inspect">;
  /** Why the program itself needs a target as it is. */
  busyWith: (target: UpdateTargetId) => Promise<string | null>;
  /** Of the program's own copy, which chats will need once they can't work on the tool; nothing where they won't. */
  downloadInPlaceOf: (target: UpdateTargetId) => Promise<number | undefined>;
  latest?: (installation: Installation) => Promise<string | null>;
  clock?: Clock;
}

/** An installer gets 30 s of it, and a quit a minute for everything. */
const longestStopMs = 45_000;
const lookAgainMs = 10_000;
const planLifeMs = 15 * 60_000;
/** Plans and ended updates that are remembered. */
const mostKept = 30;

/**
 * Updates the agents on this computer, by whoever has installed them. Nothing runs but what a plan showed to the
 * user, and that only while the installation is still the same and nobody works with it.
 */
export class AgentUpdateManager extends EventEmitter<{ progress: [AgentUpdateOperation] }> {
  readonly #options: AgentUpdateOptions;
  readonly #clock: Clock;
  readonly #plans = new Map<string, KeptPlan>();
  readonly #history = new Map<string, AgentUpdateOperation>();
  readonly #running = new Map<string, { controller: AbortController; ended: Promise<void> }>();
  /** Ends what is only being looked at. */
  #looking = new AbortController();
  #isStopping = false;

  constructor(options: AgentUpdateOptions) {
    super();
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  list(): Promise<AgentUpdateInfo[]> {
    return Promise.all(targetIds.map((id) => this.check(id)));
  }

  async check(target: string): Promise<AgentUpdateInfo> {
    return (await this.#look(checkedTarget(target))).row;
  }

  /** What an update would do now. It can be carried out once, for a quarter of an hour. */
  async plan(target: string): Promise<AgentUpdatePlan> {
    const { row, installation, steps } = await this.#look(checkedTarget(target));
    const shown: AgentUpdatePlan = {
      ...row,
      planId: randomUUID(),
      expiresAt: this.#timeAfter(planLifeMs),
      ...planTexts(row),
      ...(row.action === "update" && (await this.#consequences(installation.id, row.latest))),
    };
    this.#plans.set(shown.planId, { shown, installation, steps });
    forgetOldest(this.#plans);
    return structuredClone(shown);
  }

  async #consequences(id: UpdateTargetId, latest: string | null) {
    if (latest === null) return {};
    const isSupported = compatibilityFor(id, latest).allowed;
    const bytes = isSupported ? undefined : await this.#options.downloadInPlaceOf(id);
    return { isSupported, ...(bytes && { downloadBytes: bytes }) };
  }

  /** Begins what the plan showed; the event "progress" tells how it goes. */
  execute(planId: string): AgentUpdateOperation {
    if (this.#isStopping) throw new Error("Agent updates are stopping.");
    const plan = this.#plans.get(planId);
    if (!plan) throw new Error("Check for updates again before continuing.");
    this.#plans.delete(planId);
    if (Date.parse(plan.shown.expiresAt) < this.#clock.now()) {
      throw new Error("This update check has expired. Check again before continuing.");
    }
    const target = plan.installation.id;
    if (this.status().some((other) => other.target === target && !other.complete)) {
      throw new Error("This agent already has an update in progress.");
    }
    return this.#begin(plan);
  }

  /** All updates of this run that are remembered, the oldest first. */
  status(): AgentUpdateOperation[] {
    return structuredClone([...this.#history.values()]);
  }

  /** Settles when the update has ended, with the old version or the new one in place. */
  async cancel(operationId: string): Promise<void> {
    const operation = this.#running.get(operationId);
    operation?.controller.abort(new CancelledError("The update was cancelled."));
    await operation?.ended;
  }

  async stop(): Promise<void> {
    this.#isStopping = true;
    this.#looking.abort(new CancelledError("Agent updates are stopping."));
    const ends = [...this.#running.keys()].map((id) => this.cancel(id));
    // What is still being put back then goes on without the program.
    await settlesWithin(Promise.all(ends), longestStopMs);
  }

  /** Brings back tools whose update ended with an earlier run of the program, or with the computer. */
  async repair(): Promise<void> {
    const { inspection, unfinished, afterUpdate, home = homedir() } = this.#options;
    const { signal } = new AbortController();
    for (const lost of unfinished.all()) {
      // An installer goes on without the program that began it.
      while (await isBeingInstalled(lost)) await passed(this.#clock, lookAgainMs);
      if (!isHalfThere(lost)) continue;
      const folder = mkdtempSync(join(tmpdir(), "zundra-update-run-"));
      const found = await bringBack(lost, {
        inspect: (target) => inspection.inspect(target),
        run: (step) => runInstaller(step, { home, folder, signal }),
      });
      rmSync(folder, { recursive: true, force: true });
      await afterUpdate(lost.id, found.version);
    }
    for (const lost of unfinished.all()) unfinished.settle(lost);
  }

  /** After a quit that failed. */
  resume(): void {
    this.#isStopping = false;
    this.#looking = new AbortController();
  }

  async #look(id: UpdateTargetId) {
    const installation = await this.#options.inspection.inspect(id, this.#looking.signal);
    const latest = await (this.#options.latest ?? latestRelease)(installation);
    const steps = updateSteps(installation, latest);
    const busy = steps.length > 0 ? await this.#useOf(installation, this.#options.resting()) : null;
    const row = updateRow({ installation, latest, busy, checkedAt: this.#timeAfter(0) });
    return { row, installation, steps };
  }

  readonly #useOf: UpdateRunOptions["useOf"] = async (installation, except) =>
    (await this.#options.busyWith(installation.id)) ?? (await useOf(installation, except));

  #begin(plan: KeptPlan): AgentUpdateOperation {
    const { id, version } = plan.installation;
    const now = this.#timeAfter(0);
    const operation: AgentUpdateOperation = {
      operationId: randomUUID(),
      target: id,
      name: targetOf(id).name,
      state: "checking",
      message: "Checking the installation",
      startedAt: now,
      updatedAt: now,
      fromVersion: version,
      toVersion: null,
      compatibility: "not-checked",
      complete: false,
    };
    const report = (news: Partial<UpdateOutcome>) => {
      Object.assign(operation, news, { updatedAt: this.#timeAfter(0) });
      operation.complete = isOver(operation.state);
      this.#history.set(operation.operationId, operation);
      forgetOldest(this.#history);
      this.emit("progress", structuredClone(operation));
    };
    const controller = new AbortController();
    const run = new UpdateRun(plan, controller.signal, report, {
      ...this.#options,
      inspect: (target) => this.#options.inspection.inspect(target),
      useOf: this.#useOf,
    });
    report({});
    const ended = run.perform().finally(() => this.#running.delete(operation.operationId));
    this.#running.set(operation.operationId, { controller, ended });
    return structuredClone(operation);
  }

  #timeAfter(ms: number): string {
    return new Date(this.#clock.now() + ms).toISOString();
  }
}

const passed = (clock: Clock, ms: number) =>
  new Promise<void>((resolve) => void clock.after(ms, resolve));

function forgetOldest(kept: Map<string, unknown>): void {
  for (const id of kept.keys()) {
    if (kept.size <= mostKept) return;
    kept.delete(id);
  }
}

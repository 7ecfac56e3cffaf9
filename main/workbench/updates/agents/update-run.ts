import { mkdtempSync, rmSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { compatibilityFor } from "@zundra/gateway/compatibility";
import type { AgentUpdateOperation, UpdateProblem } from "@zundra/protocol/records/updates";
import type { KeptPlan } from "./kept-plan.ts";
import { bringBack } from "./bring-back.ts";
import { failureOf } from "./failure-texts.ts";
import { type Installation, isSameInstallation } from "./installation.ts";
import { type InstallerEnd, runInstaller } from "./installer.ts";
import { targetOf, type UpdateTargetId } from "./targets.ts";
import type { UnfinishedUpdates } from "./unfinished-updates.ts";
import type { UpdateStep } from "./update-rows.ts";

export interface UpdateRunOptions {
  inspect: (target: UpdateTargetId) => Promise<Installation>;
  /** Why an installation can't be replaced now. The processes `except` don't count, nor what they have started. */
  useOf: (installation: Installation, except?: readonly number[]) => Promise<string | null>;
  /** The program's own processes that wait for work. `beforeUpdate` ends them. */
  resting: () => readonly number[];
  /** Frees the target from what the program has set up in it, and lets nobody start it. Ends with the signal. */
  beforeUpdate: (target: UpdateTargetId, signal: AbortSignal) => Promise<void>;
  /** Brings what the program knows of the target up to date. */
  afterUpdate: (target: UpdateTargetId, version: string | null) => Promise<void>;
  openAddress: (address: string) => Promise<void>;
  unfinished: UnfinishedUpdates;
  home?: string;
}

export type UpdateOutcome = Pick<
  AgentUpdateOperation,
  "state" | "message" | "problem" | "toVersion" | "compatibility"
>;
type State = AgentUpdateOperation["state"];
type Ending = Pick<UpdateOutcome, "state" | "message" | "problem">;

const goingOn: readonly State[] = ["checking", "updating", "verifying"];
export const isOver = (state: State): boolean => !goingOn.includes(state);

const notBegun: Ending = {
  state: "cancelled",
  message: "Update cancelled before installation began.",
};
const blocked = (message: string, problem: UpdateProblem = "general"): Ending => ({
  state: "blocked",
  message,
  problem,
});
const phases = {
  downloading: "Downloading the official update",
  installing: "Installing the update",
};

/** Carries out one plan, and tells how it goes. */
export class UpdateRun {
  readonly #plan: KeptPlan;
  readonly #signal: AbortSignal;
  readonly #report: (news: Partial<UpdateOutcome>) => void;
  readonly #options: UpdateRunOptions;

  constructor(
    plan: KeptPlan,
    signal: AbortSignal,
    report: (news: Partial<UpdateOutcome>) => void,
    options: UpdateRunOptions,
  ) {
    this.#plan = plan;
    this.#signal = signal;
    this.#report = report;
    this.#options = options;
  }

  /** Never fails: what goes wrong is how it ends. */
  async perform(): Promise<void> {
    try {
      const fresh = await this.#options.inspect(this.#plan.installation.id);
      this.#report((await this.#reasonToEnd(fresh)) ?? (await this.#update(fresh)));
    } catch {
      const message =
        "The update could not be completed. Open the official instructions and try again.";
      this.#report({ state: "failed", message, problem: "general" });
    }
  }

  /** How it ends before anything was touched; nothing when the update can begin. */
  async #reasonToEnd(fresh: Installation): Promise<Ending | undefined> {
    const { installation, shown, steps } = this.#plan;
    if (this.#signal.aborted) return notBegun;
    if (!isSameInstallation(fresh, installation)) {
      return blocked(
        "The installation changed after this update check. Check its version again before continuing.",
        "changed",
      );
    }
    if (shown.action === "app-release") {
      return blocked(
        "This component is updated with a verified Zundra release. Its engine data was left unchanged.",
      );
    }
    if (shown.action === "official-page") {
      await this.#options.openAddress(shown.officialUrl);
      const message =
        "Official update instructions are open. Check the installed version again after updating.";
      return { state: "opened", message };
    }
    if (steps.length === 0) {
      return blocked(
        "This installation source has no verified update command. Use the official installer.",
      );
    }
    const use = await this.#options.useOf(fresh, this.#options.resting());
    if (use !== null) return blocked(use, "busy");
    return this.#signal.aborted ? notBegun : undefined;
  }

  async #update(fresh: Installation): Promise<UpdateOutcome> {
    const { inspect, afterUpdate, beforeUpdate } = this.#options;
    const folder = mkdtempSync(join(tmpdir(), "zundra-update-run-"));
    let ending: Ending;
    let after: Installation | undefined;
    try {
      await beforeUpdate(fresh.id, this.#signal).catch((error: unknown) => {
        if (!this.#signal.aborted) throw error;
      });
      const end = this.#signal.aborted ? notBegun : await this.#runSteps(fresh, folder);
      if ("state" in end) {
        ending = end;
      } else {
        this.#report({ state: "verifying", message: "Checking the installed version" });
        after = await bringBack(fresh, {
          inspect,
          // Also for an update that was called off.
          run: (step) => this.#run(step, folder, new AbortController().signal),
        });
        ending = this.#judge(fresh, after, end);
      }
    } catch {
      ending = {
        state: "needs-attention",
        message:
          "The update could not finish its checks. Check the installed version before trying again.",
      };
    }
    this.#options.unfinished.settle(fresh);
    after ??= await inspect(fresh.id);
    const { version } = after;
    const isRefreshed = await afterUpdate(fresh.id, version).then(
      () => true,
      () => false,
    );
    rmSync(folder, { recursive: true, force: true });
    return {
      ...(isRefreshed ? ending : notRefreshed(ending)),
      toVersion: version,
      compatibility:
        version === null
          ? "not-checked"
          : isTried(fresh, after)
            ? "verified"
            : "verification-needed",
    };
  }

  /** Gives how the last one ended, or why the next could not begin. */
  async #runSteps(fresh: Installation, folder: string): Promise<InstallerEnd | Ending> {
    let end: InstallerEnd = { code: null, output: "" };
    for (const step of this.#plan.steps) {
      if (!isSameInstallation(await this.#options.inspect(fresh.id), fresh)) {
        return blocked(
          "The installation changed while preparing this update. Check its version again before continuing.",
          "changed",
        );
      }
      const use = await this.#options.useOf(fresh);
      if (use !== null) return blocked(use, "busy");
      this.#options.unfinished.begin(fresh);
      this.#report({ state: "updating", message: step.phase });
      end = await this.#run(step, folder, this.#signal);
      if (end.code !== 0 || this.#signal.aborted) break;
    }
    return end;
  }

  #run(step: UpdateStep, folder: string, signal: AbortSignal): Promise<InstallerEnd> {
    const { home = homedir() } = this.#options;
    const onPhase = (phase: keyof typeof phases) => {
      if (!signal.aborted) this.#report({ state: "updating", message: phases[phase] });
    };
    return runInstaller(step, { home, folder, signal, onPhase });
  }

  #judge(fresh: Installation, after: Installation, { code, output }: InstallerEnd): Ending {
    const { name } = targetOf(fresh.id);
    const { version } = after;
    const hasChanged = version !== null && version !== fresh.version;
    if (this.#signal.aborted) {
      const message = hasChanged
        ? `Update stopped. ${name} now reports version ${version}; check its status before continuing.`
        : "Update cancelled. Check the installed version before trying again.";
      return { state: "cancelled", message };
    }
    if (code !== 0) {
      return { state: hasChanged ? "needs-attention" : "failed", ...failureOf(output) };
    }
    if (after.problem !== undefined || after.origin.source !== fresh.origin.source) {
      const message =
        "The installer finished, but this installation could not be verified through its original source. Gemini integration stays paused; check the official instructions before continuing.";
      return { state: "needs-attention", message };
    }
    if (version === null) {
      const message =
        "The update command finished, but the installed version could not be verified. Open the official instructions before continuing.";
      return { state: "needs-attention", message };
    }
    if (!hasChanged) {
      const message = `${name} is already on the version supplied by its installation source.`;
      return { state: "up-to-date", message };
    }
    const pause = isTried(fresh, after)
      ? ""
      : " Gemini integration stays paused until this exact version is verified.";
    return { state: "updated", message: `${name} is now on version ${version}.${pause}` };
  }
}

/** Whether the program was tried with the version that is there now. */
const isTried = (fresh: Installation, { id, version, origin, problem }: Installation) =>
  problem === undefined &&
  origin.source === fresh.origin.source &&
  version !== null &&
  compatibilityFor(id, version).allowed;

const notRefreshed = ({ state, message, ...ending }: Ending): Ending => ({
  ...ending,
  state: state === "updated" || state === "up-to-date" ? "needs-attention" : state,
  message: `${message} Zundra could not refresh the integration status. Check it again before reconnecting Gemini.`,
});

import { hasZundraToolResult } from "@zundra/protocol/tool-results";
import { recordsIn } from "@zundra/protocol/values";
import { type Clock, steadyClock } from "@zundra/system/clock";
import {
  recoverZundraSessionResults,
  type ResultCandidate,
} from "../history/conversation-database.ts";
import { isZundraResultTool, zundraNativeResultTools } from "../history/result-tools.ts";
import { stepCall, zundraSearchOutput, zundraStepError } from "../history/step-results.ts";
import type { EngineWork } from "./engine-work.ts";
import { renderedOutput, type ToolCall, toolNameOf } from "./tool-call.ts";

/** A call that has ended, and whose result may not have come with its end. */
export interface EndedCall {
  callId: string;
  conversationId: string;
  tool: string;
  stepIdx?: number | undefined;
  failed: boolean;
  /** The engine has not written the step down yet. */
  isFresh?: boolean;
}

interface Outcome {
  rawOutput?: unknown;
  error?: string;
}

/** The engine writes results down a moment after it has told of the end. */
const waits = [0, 16, 60, 180, 450];
const freshWaitMs = 16;
/** A service that has kept silent for so long isn't asked again: the turn would wait for it each time. */
const longestSilenceMs = 5000;
/** How far before the told step the right one may stand. */
const nearbySteps = 16;

const stepsWithoutCall = ["searchWeb", "readUrlContent", "viewContentChunk"];

/** Some searches don't tell which call has made them. */
const isNameless = (step: Record<string, unknown>) =>
  !stepCall(step).id && stepsWithoutCall.some((name) => step[name]);

const hasResult = (call: ToolCall) => hasZundraToolResult(toolNameOf(call), renderedOutput(call));

/**
 * Finds the results that the engine leaves out of its messages. Until then the calls are shown as running; a result that
 * nobody knows is given up after less than a second.
 */
export class ResultRecovery {
  readonly #work: EngineWork;
  readonly #clock: Clock;
  readonly #running = new Map<string, Promise<void>>();
  /** End the waits that are under way. */
  #wakers: (() => void)[] = [];

  constructor(work: EngineWork) {
    this.#work = work;
    this.#clock = work.options.clock ?? steadyClock;
  }

  /** Whether the result of a call is still to come. */
  readonly isAwaited = (call: ToolCall): boolean =>
    isZundraResultTool(toolNameOf(call)) &&
    !call.resultHydrated &&
    !call.resultRecoveryError &&
    !call.error &&
    !hasResult(call);

  /** Returns at once. */
  start(ended: EndedCall): void {
    const { callId } = ended;
    if (this.#running.has(callId)) return;
    const recovery = this.#recover(ended)
      .catch(() => undefined)
      .finally(() => this.#running.delete(callId));
    this.#running.set(callId, recovery);
  }

  /** Something has happened after which the results may be there. */
  wake(): void {
    for (const wake of this.#wakers.splice(0)) wake();
  }

  /** Settles when no result is awaited any more. */
  async settle(): Promise<void> {
    const { calls, session } = this.#work;
    while (this.#running.size > 0) await Promise.all(this.#running.values());
    if (!this.#work.isActive) return;
    const left = calls.all().filter((call) => call.status === "completed" && this.isAwaited(call));
    this.#readDatabase(left, session.id);
    for (const { toolCallId } of left) this.#end(toolCallId, {});
  }

  async #recover({ callId, conversationId, tool, failed, isFresh, ...ended }: EndedCall) {
    const { calls } = this.#work;
    const isResultTool = isZundraResultTool(tool);
    const pauses = isResultTool ? waits : waits.slice(0, 1);
    const begun = this.#clock.now();
    let isUnreachable = false;
    for (const [attempt, pause] of pauses.entries()) {
      await this.#wait(attempt === 0 && isFresh && isResultTool ? freshWaitMs : pause);
      const call = calls.get(callId);
      if (!this.#work.isActive || !call) return;
      if (hasResult(call) || (failed && call.error)) {
        this.#end(callId, {});
        return;
      }
      const hint = ended.stepIdx ?? call.stepIdx;
      try {
        const outcome = await this.#find({ callId, conversationId, tool, failed }, hint);
        isUnreachable = false;
        if (outcome) {
          this.#end(callId, outcome);
          return;
        }
      } catch {
        isUnreachable = true;
      }
      if (this.#readDatabase([call], conversationId) > 0) return;
      if (isUnreachable && this.#clock.now() - begun >= longestSilenceMs) break;
    }
    if (isResultTool && this.#work.isActive) {
      this.#end(callId, {}, isUnreachable);
    }
  }

  /** Late outcomes of an ended turn belong to nobody. */
  #end(toolCallId: string, outcome: Outcome, resultRecoveryError = false): void {
    if (!this.#work.isActive) return;
    this.#work.calls.update({ toolCallId, ...outcome, resultHydrated: true, resultRecoveryError });
  }

  /** Looks where the step should be, and then a little before. */
  async #find(call: Omit<EndedCall, "stepIdx">, hint: number | undefined) {
    const first = this.#work.hooks.firstStep ?? 0;
    const primary = Math.max(0, hint ?? first);
    const fallback = Math.max(first, primary - nearbySteps);
    const found = await this.#findAt(call, primary, hint);
    if (found || fallback >= primary || !this.#work.isActive) return found;
    return this.#findAt(call, fallback, hint);
  }

  async #findAt(
    { callId, conversationId, tool, failed }: Omit<EndedCall, "stepIdx">,
    offset: number,
    hint: number | undefined,
  ): Promise<Outcome | undefined> {
    const control = await this.#work.session.control.open();
    const { steps } = await control.invoke("GetCascadeTrajectorySteps", {
      cascadeId: conversationId,
      stepOffset: offset,
      trajectoryVerbosity: "CLIENT_TRAJECTORY_VERBOSITY_FULL",
    });
    const all = recordsIn(steps);
    const indexed = offset === hint && isZundraResultTool(tool) ? all[0] : undefined;
    const step =
      all.find((candidate) => stepCall(candidate).id === callId) ??
      (indexed && isNameless(indexed) ? indexed : undefined);
    if (!step) return undefined;
    const rawOutput = zundraSearchOutput(step);
    if (rawOutput && hasZundraToolResult(tool, rawOutput)) return { rawOutput };
    const hasFailed = failed || step.status === "CORTEX_STEP_STATUS_ERROR";
    const error = hasFailed ? zundraStepError(step) : undefined;
    return error === undefined ? undefined : { error };
  }

  /** For an engine whose service is out of reach. */
  #readDatabase(calls: readonly ToolCall[], conversationId: string): number {
    const candidates = calls.map((call): ResultCandidate => ({
      tool: toolNameOf(call),
      callId: call.toolCallId,
    }));
    const { home } = this.#work.session;
    const count = recoverZundraSessionResults(home, conversationId, candidates);
    for (const { callId, result, error } of candidates) {
      if (result !== undefined) this.#end(callId as string, { rawOutput: result });
      else if (typeof error === "string") this.#end(callId as string, { error });
    }
    return count;
  }

  async #wait(ms: number): Promise<void> {
    if (ms <= 0 || !this.#work.isActive) return;
    await new Promise<void>((resolve) => {
      const disarm = this.#clock.after(ms, resolve);
      this.#wakers.push(() => {
        disarm();
        resolve();
      });
    });
  }
}

/** Tools of the engine's own tell what came of them also when they have failed. */
export const tellsOfFailure = (tool: string) => zundraNativeResultTools.has(tool);

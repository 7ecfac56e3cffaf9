import { ownToolName } from "@zundra/protocol/tool-names";
import { isRecord, textOf } from "@zundra/protocol/values";
import type { HookDecision, HookEvent } from "../home/records.ts";
import { AdaptiveThinking } from "./adaptive-thinking.ts";
import type { EngineWork } from "./engine-work.ts";
import { hookedCall } from "./hooked-call.ts";
import { JointImageReads } from "./joint-image-reads.ts";
import type { ModelInput } from "./model-input.ts";
import { isToolCallId, pathsOfImageTasks, type ToolCall } from "./tool-call.ts";
import { decideToolCall } from "./tool-decisions.ts";
import { readTranscript, type TranscriptRow } from "./transcript.ts";

export interface TurnHooksOptions {
  work: EngineWork;
  modelInput: ModelInput;
  /** Fails the turn when it ends. */
  onFailure: (message: string) => void;
  /** Something has happened on which the end of the turn may have waited. */
  onProgress: () => void;
  /** The chat's own model is about to be asked. */
  onModelCall: () => void;
}

export const endedEarly = "Zundra ended before this request could complete.";
const changedAttachment =
  "A saved Zundra attachment is missing or has changed. Reattach it before continuing.";

/**
 * Hears of every step that the engine takes, in all conversations of a turn, and says whether it may. Only so is known
 * what helpers do, and whether the agent still works when its prompt is answered.
 */
export class TurnHooks {
  readonly #options: TurnHooksOptions;
  readonly #thinking: AdaptiveThinking;
  readonly #imageReads: JointImageReads;
  /** As the last end of the chat's own agent has told it. */
  #isRootIdle: boolean | undefined;
  /** As the engine's service tells it, which knows it first. */
  #isToldIdle: boolean | undefined;
  #firstStep: number | undefined;
  #transcript: string | undefined;

  constructor(options: TurnHooksOptions) {
    const { session, input } = options.work;
    this.#options = options;
    this.#thinking = new AdaptiveThinking(session, input);
    this.#imageReads = new JointImageReads(options.work);
  }

  /** The agent, or something that it started, is known to work on. */
  get isRootBusy(): boolean {
    return (this.#isToldIdle ?? this.#isRootIdle) === false;
  }

  /** The number of the agent's first step of this turn. */
  get firstStep(): number | undefined {
    return this.#firstStep;
  }

  readonly tellIdle = (isIdle: boolean | undefined): void => {
    this.#isToldIdle = isIdle;
    this.#options.onProgress();
  };

  /** What the engine has written down of this turn. Fails with a sentence when it can't be read. */
  transcript(): Promise<TranscriptRow[]> {
    return readTranscript(this.#transcript, this.#options.work.session, this.#firstStep ?? 0);
  }

  async hear(event: HookEvent, signal: AbortSignal): Promise<HookDecision | undefined> {
    const { work, modelInput } = this.#options;
    const isUnclear = work.helpers.isUnclear(event.conversationId) && !this.#isRoot(event);
    this.#note(event, isUnclear ? await this.#taskOf(event) : undefined);
    if (event.event === "PreInvocation") return this.#beforeModel(event, signal);
    const call = hookedCall(event, signal);
    if (!call) return undefined;
    const joint = await this.#imageReads.find(call);
    if (joint) {
      call.event = { ...event, arguments: joint };
      this.#noteImages(call.event, call.callId, true);
    }
    const decision = await decideToolCall(work, call);
    if (decision.decision === "deny") modelInput.forgetImages(call.callId);
    return joint ? { ...decision, overwrite: { ...decision.overwrite, ...joint } } : decision;
  }

  async #beforeModel(
    { conversationId }: HookEvent,
    signal: AbortSignal,
  ): Promise<HookDecision | undefined> {
    const { work, modelInput, onFailure } = this.#options;
    if (!work.isActive) return { terminationBehavior: "terminate" };
    if (conversationId === work.session.id) {
      try {
        await modelInput.check();
      } catch {
        onFailure(changedAttachment);
        return { terminationBehavior: "terminate" };
      }
      await this.#adaptThinking(signal);
    }
    const injectSteps = await modelInput.next(conversationId);
    return injectSteps.length > 0 ? { injectSteps } : undefined;
  }

  async #adaptThinking(signal: AbortSignal): Promise<void> {
    const { work } = this.#options;
    try {
      await this.#thinking.adapt(signal);
    } catch {
      if (!work.isActive) return;
      work.tell({
        type: "notice",
        notice: {
          severity: "warning",
          title: "Adaptive thinking could not be updated",
          description: "This step kept its last verified thinking level.",
        },
      });
    }
  }

  #isRoot({ conversationId }: HookEvent): boolean {
    return conversationId === this.#options.work.session.id;
  }

  /** What a helper was told, as the engine has written it down. */
  async #taskOf({ transcriptPath, conversationId: id }: HookEvent): Promise<string | undefined> {
    const path = typeof transcriptPath === "string" ? transcriptPath : undefined;
    const { home } = this.#options.work.session;
    const rows = await readTranscript(path, { home, id }, 0).catch(() => []);
    return textOf(rows.find(({ type }) => type === "USER_INPUT")?.content);
  }

  #note(event: HookEvent, task: string | undefined): void {
    const { work, onProgress } = this.#options;
    const { helpers } = work;
    if (!work.isActive) return;
    const isRoot = this.#isRoot(event);
    const { callId } = event;
    if (isToolCallId(callId)) helpers.own(callId, event.conversationId);
    if (isRoot) this.#noteRoot(event);
    else helpers.hear(event, task);
    if (isToolCallId(callId) && event.tool === "invoke_subagent") {
      const { Prompt: told } = isRecord(event.arguments) ? event.arguments : {};
      if (event.event === "PreToolUse") helpers.expect(callId, textOf(told));
      else if (event.failed) helpers.forget(callId);
    }
    const wasCompleted = work.calls.get(callId ?? "")?.status === "completed";
    this.#noteCall(event, isRoot);
    work.records?.hear(event, wasCompleted);
    void Promise.resolve(
      event.event === "PostToolUse" && work.options.helper?.onPostToolUse?.(event),
    ).catch(() => undefined);
    onProgress();
  }

  #noteRoot(event: HookEvent): void {
    const { modelInput, onFailure, onModelCall } = this.#options;
    const { transcriptPath, initialNumSteps, fullyIdle, failed, terminationReason } = event;
    const path = typeof transcriptPath === "string" ? transcriptPath : undefined;
    if (event.event === "PostInvocation") modelInput.seen();
    if (event.event === "PreInvocation") onModelCall();
    if (event.event === "PreInvocation" && this.#firstStep === undefined) {
      if (!Number.isSafeInteger(initialNumSteps)) return;
      this.#firstStep = initialNumSteps as number;
      this.#transcript = path;
    }
    if (event.event !== "Stop" || typeof fullyIdle !== "boolean") return;
    this.#isRootIdle = fullyIdle;
    this.#transcript = path;
    if (failed || /error|failed/.test(textOf(terminationReason))) {
      onFailure(endedEarly);
    }
  }

  #noteCall(event: HookEvent, isRoot: boolean): void {
    const { work } = this.#options;
    const { callId, tool, stepIdx, failed = false } = event;
    const isBefore = event.event === "PreToolUse";
    if (!isToolCallId(callId) || (!isBefore && event.event !== "PostToolUse")) return;
    this.#noteImages(event, callId, isBefore);

    const known = work.calls.get(callId);
    const now = new Date().toISOString();
    const time = isBefore ? { startedAt: now } : { completedAt: now };
    const update: ToolCall = {
      toolCallId: callId,
      execution: { ...time, ...known?.execution },
      ...(Number.isSafeInteger(stepIdx) && { stepIdx: stepIdx as number }),
    };
    if (!isBefore) update.status = failed ? "failed" : "completed";
    if (isRoot) {
      // The engine tells of its own calls over the line, too, and knows more of them there.
      const isTold = known?.name ?? known?.kind ?? known?.rawInput;
      if (isTold === undefined) delete update.status;
      if (isTold === undefined) work.calls.note(update);
      else work.calls.update(update);
      const call = work.calls.get(callId);
      if (!isBefore && call) this.#thinking.finished(call, failed);
      return;
    }
    const args = known?.rawInput === undefined && isRecord(event.arguments) && event.arguments;
    work.calls.update({
      ...update,
      ...(isBefore && { status: "in_progress" }),
      ...(!known?.name && typeof tool === "string" && { name: tool }),
      ...(tool === "run_command" && { kind: "execute" }),
      ...(args && { rawInput: args }),
    });
  }

  /** Pictures that a call will bring reach the model in another way than its words. */
  #noteImages({ tool, conversationId, ...event }: HookEvent, callId: string, isBefore: boolean) {
    const { modelInput } = this.#options;
    if (typeof tool !== "string" || ownToolName(tool) !== "read_images") return;
    const paths = pathsOfImageTasks(event.arguments);
    const { read_group: group } = isRecord(event.arguments) ? event.arguments : {};
    if (!isBefore) modelInput.forgetImages(callId);
    else if (paths.length > 0) modelInput.expectImages(callId, { conversationId, paths, group });
  }
}

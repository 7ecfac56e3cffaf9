import { longestMessage } from "@zundra/protocol/records/chat-input";
import { isRecord } from "@zundra/protocol/values";
import { ownToolName } from "@zundra/protocol/tool-names";
import { zundraNativeResultTools } from "../history/result-tools.ts";
import type { HookEvent } from "../home/records.ts";
import type { AgentTaskReport } from "../../contracts/runtime-contract.ts";
import { BackgroundTasks } from "./background-tasks.ts";
import type { EngineWork } from "./engine-work.ts";
import { swarmTools } from "./allowed-tools.ts";
import { HelperHistories } from "./helper-histories.ts";
import { ResultRecovery, tellsOfFailure } from "./result-recovery.ts";
import { isToolCallId, toolNameOf } from "./tool-call.ts";
import type { ToolCallsOptions } from "./tool-calls.ts";

const whenIdle = "MESSAGE_DELIVERY_STRATEGY_WHEN_IDLE";
const nothing = { startIndex: 0, endIndexExclusive: 0 };

/** Calls of which the engine's records tell more than its messages. */
const isRecorded = (tool: string): boolean =>
  zundraNativeResultTools.has(tool) || swarmTools.has(tool) || ownToolName(tool) !== undefined;

/**
 * What the engine tells of a turn beside its messages, where its version has a service for that: what helpers say, which
 * commands go on, and results that the messages leave out.
 */
export class EngineRecords {
  readonly results: ResultRecovery;
  readonly #work: EngineWork;
  readonly #helpers: HelperHistories;
  readonly #tasks: BackgroundTasks;
  readonly #end = new AbortController();
  readonly #onIdle: (isIdle: boolean | undefined) => void;
  #isFollowing = false;

  /** `onIdle` hears whether the agent and all that it has started are done; nothing when nobody tells any more. */
  constructor(work: EngineWork, onIdle: (isIdle: boolean | undefined) => void) {
    this.#work = work;
    this.#onIdle = onIdle;
    this.results = new ResultRecovery(work);
    this.#helpers = new HelperHistories(work);
    this.#tasks = new BackgroundTasks(work);
  }

  /** Calls that the engine calls done before their results are there are shown as running, and followed up. */
  get awaiting(): Pick<ToolCallsOptions, "isAwaited" | "onAwaited"> {
    return {
      isAwaited: this.results.isAwaited,
      onAwaited: (call) => {
        const { toolCallId: callId, status, stepIdx } = call;
        const conversationId = this.#work.helpers.ownerOf(callId) ?? this.#work.session.id;
        const failed = status === "failed";
        this.results.start({ callId, conversationId, tool: toolNameOf(call), stepIdx, failed });
      },
    };
  }

  /** One step of the engine, after everybody else has heard of it. */
  hear(happened: HookEvent, wasCompleted: boolean): void {
    const { event, conversationId, callId, tool, stepIdx, failed = false } = happened;
    const { session } = this.#work;
    const isHelpers = conversationId !== session.id;
    if (event === "PreInvocation" || event === "PostInvocation") this.results.wake();
    if (isHelpers && (event === "PostInvocation" || event === "Stop")) {
      void this.#helpers.refresh(conversationId);
    }
    if (!isToolCallId(callId) || typeof tool !== "string") return;
    const isTracked = isRecorded(tool);
    if (event === "PreToolUse" && (isHelpers || tool === "run_command")) this.follow();
    if (event === "PreToolUse" && isTracked) session.control.warm();
    if (event !== "PostToolUse" || !isTracked || (failed && !tellsOfFailure(tool))) return;
    const step = Number.isSafeInteger(stepIdx) ? (stepIdx as number) : undefined;
    const isFresh = !wasCompleted;
    this.results.start({ callId, conversationId, tool, stepIdx: step, failed, isFresh });
  }

  /** From now on everything that works beside the agent is shown as it changes. */
  follow(): void {
    if (this.#isFollowing || this.#end.signal.aborted) return;
    this.#isFollowing = true;
    void this.#follow().finally(() => (this.#isFollowing = false));
  }

  async #follow(): Promise<void> {
    const { session } = this.#work;
    const params = {
      conversationId: session.id,
      subscriberId: crypto.randomUUID(),
      initialStepsPageBounds: nothing,
      initialGeneratorMetadatasPageBounds: nothing,
      initialExecutorMetadatasPageBounds: nothing,
      trajectoryVerbosity: "CLIENT_TRAJECTORY_VERBOSITY_PROD_UI",
    };
    const receive = ({ update }: Record<string, unknown>) => {
      if (!isRecord(update) || !this.#work.isOpen) return;
      const { conversationId = session.id, mainTrajectoryUpdate: main } = update;
      if (conversationId !== session.id) return;
      const isIdle = update.fullyIdle ?? (isRecord(main) ? main.fullyIdle : undefined);
      this.#helpers.hearMessages(update.pendingAgentMessagesUpdate);
      this.#tasks.hear(update.backgroundTasksUpdate);
      if (typeof isIdle === "boolean") this.#onIdle(isIdle);
    };
    try {
      const control = await session.control.open();
      await control.stream("StreamAgentStateUpdates", params, receive, this.#end.signal);
    } catch {
      // The engine tells the most important thing in another way, too.
    } finally {
      this.#onIdle(undefined);
    }
  }

  /** Tells of all helpers and tasks anew. */
  async refresh(): Promise<void> {
    await this.#helpers.refreshAll();
    await this.#tasks.refresh();
  }

  actOnTask(taskId: string, action: string): Promise<AgentTaskReport> {
    return this.#tasks.act(taskId, action);
  }

  /** Writes to a helper, stops it with all that it has started, or reads its records anew. */
  async actOnHelper(workerId: string, action: string, text = ""): Promise<void> {
    const { session, questions } = this.#work;
    if (action !== "refresh") {
      if (action === "message" && (text.trim() === "" || text.length > longestMessage)) {
        throw new Error("Enter a message for this worker.");
      }
      if (action === "message" && questions.size > 0) {
        throw new Error("Answer the pending request before steering this task.");
      }
      const control = await session.control.open();
      if (action === "message") {
        const before = this.#helpers.countMessages(workerId, text);
        await control.invoke("SendUserCascadeMessage", {
          cascadeId: workerId,
          items: [{ text }],
          deliveryStrategy: whenIdle,
          continueAfterInjection: true,
        });
        // The engine may have told of it already.
        if (this.#helpers.countMessages(workerId, text) <= before) {
          const id = crypto.randomUUID();
          this.#helpers.addMessage(workerId, { id, sender: "You", text, delivery: whenIdle });
        }
      } else {
        await control.invoke("CancelCascadeInvocation", {
          cascadeId: workerId,
          killBackgroundTasks: true,
          notifyParent: true,
        });
      }
    }
    await this.#helpers.refresh(workerId);
  }

  /** Settles when nothing more can be learnt of the turn. The engine's process still runs. */
  async settle(): Promise<void> {
    this.#end.abort();
    if (this.#work.isActive) await Promise.all([this.results.settle(), this.#helpers.refreshAll()]);
  }

  close(): void {
    this.#end.abort();
    this.results.wake();
    this.#tasks.close();
  }
}

import { isRecord } from "@zundra/protocol/values";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { type Clock, systemClock } from "@zundra/system/clock";
import type { RuntimeTurnInput, TurnHappening } from "../../contracts/runtime-contract.ts";
import type { EngineRuntimeOptions } from "../engine-options.ts";
import { saveMedia } from "../home/media-registry.ts";
import type { EngineSession } from "../session/engine-session.ts";
import { compactMessage } from "../session/session-request.ts";
import { Deliverables, withPlaces } from "./deliverables.ts";
import type { EngineWork } from "./engine-work.ts";
import { mayOnlyLook } from "./allowed-tools.ts";
import { EngineRecords } from "./engine-records.ts";
import { Helpers } from "./helpers.ts";
import { chooseModel, type ModelChoice } from "./model-choice.ts";
import { ModelInput } from "./model-input.ts";
import { OpenQuestions } from "./open-questions.ts";
import { promptContent } from "./prompt-content.ts";
import { endAfter, endOf, type PromptEnd, usageOf } from "./prompt-end.ts";
import { withSkillRead } from "./skill-reads.ts";
import { TextStream } from "./text-stream.ts";
import { ToolCalls } from "./tool-calls.ts";
import { ToolScope } from "./tool-scope.ts";
import { endedEarly, TurnHooks } from "./turn-hooks.ts";
import { TurnUpdates } from "./turn-updates.ts";

export interface EnginePromptOptions {
  input: RuntimeTurnInput;
  runtime: EngineRuntimeOptions;
  session: EngineSession;
  /** The agent remembers nothing of the chat, and is told all of it. */
  contextCarried: boolean;
  tell: (happening: TurnHappening) => void;
}

type Completed = Extract<TurnHappening, { type: "completed" }>;

/** How long the engine may take to leave its work. */
const cancelMs = 5000;
/** For a further message that the engine has taken and never answers. */
const steeringMs = 30_000;
/** The engine writes its last words down a moment after it has told that it is done. */
const lastWordsMs = 50;

/** The work on one prompt, from its content to the end of the process that the engine began for it. */
export class EnginePrompt implements EngineWork {
  readonly input: RuntimeTurnInput;
  readonly options: EngineRuntimeOptions;
  readonly session: EngineSession;
  readonly scope: ToolScope;
  readonly helpers: Helpers;
  readonly calls: ToolCalls;
  readonly questions: OpenQuestions;
  readonly hooks: TurnHooks;
  readonly modelInput: ModelInput;
  readonly records: EngineRecords | undefined;
  readonly #contextCarried: boolean;
  readonly #tell: (happening: TurnHappening) => void;
  readonly #clock: Clock;
  readonly #text: TextStream;
  readonly #deliverables: Deliverables;
  #content: object[] = [];
  #model: ModelChoice | undefined;
  #isOpen = false;
  #isCancelled = false;
  /** The prompt is answered. */
  #isAnswered = false;
  #isInBackground = false;
  /** The transcript shows something of it. */
  #hasWorked = false;
  /** What the agent has said over the line since its prompt was answered. */
  #lateText = "";
  /** Further messages that the engine has not answered yet. */
  #steering = 0;
  #waitingForModel: (() => void)[] = [];
  /** Why the turn fails at its end, whatever the engine says of it. */
  #failure: string | undefined;
  #wake: () => void = () => undefined;
  #disarmStop: (() => void) | undefined;
  #endInference: (() => void) | undefined;

  constructor({ input, runtime, session, contextCarried, tell }: EnginePromptOptions) {
    const { turnId } = input;
    const { cwd, home } = session;
    const onFailure = (message: string) => void (this.#failure ??= message);
    this.input = input;
    this.options = runtime;
    this.session = session;
    this.#contextCarried = contextCarried;
    this.#tell = tell;
    this.#clock = runtime.clock ?? systemClock;
    this.scope = new ToolScope(session, input.permission);
    this.questions = new OpenQuestions(this.tell);
    this.helpers = new Helpers({ turnId, rootId: () => session.id, tell: this.tell });
    session.helperIds = this.helpers.conversations;
    this.#text = new TextStream({
      turnId,
      tell: this.tell,
      // The newest says most: the engine tells it piece by piece.
      onFailure: (marker) => (this.#failure = marker),
    });
    this.#deliverables = new Deliverables({ session, text: this.#text, tell, onFailure });
    // Before the prompt is answered the agent works, whatever the engine says of it.
    const onIdle = (isIdle?: boolean) => this.hooks.tellIdle(this.#isAnswered ? isIdle : undefined);
    this.records = session.control.isOffered ? new EngineRecords(this, onIdle) : undefined;
    const delivers = !runtime.helper && !mayOnlyLook(input);
    this.calls = new ToolCalls({
      place: { turnId, cwd, home },
      tell: this.tell,
      recordedOutput: this.scope.recordedOutput,
      ...this.records?.awaiting,
      holderOf: this.helpers.holderOf,
      wasStopped: this.helpers.wasStopped,
      startedBy: this.helpers.startedBy,
      ...(delivers && { onItem: (item) => this.#deliverables.hear(item) }),
    });
    this.modelInput = new ModelInput(session);
    this.hooks = new TurnHooks({
      work: this,
      modelInput: this.modelInput,
      onFailure,
      onProgress: this.noteProgress,
      onModelCall: () => this.#waitingForModel.splice(0).forEach((resolve) => resolve()),
    });
    const updates = new TurnUpdates({
      turnId,
      text: this.#text,
      calls: this.calls,
      deliverables: this.#deliverables,
      tell: this.tell,
    });
    session.onUpdate = (update) => {
      // How the work ends after a stop says nothing about the work, and what follows the end belongs to nobody.
      if (this.isActive && (this.#isInBackground || !this.#isAnswered)) updates.hear(update);
    };
  }

  get isActive(): boolean {
    return this.#isOpen && !this.#isCancelled;
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get isInBackground(): boolean {
    return this.#isInBackground;
  }

  readonly tell = (happening: TurnHappening): void => {
    if (happening.type === "delta" && happening.kind === "text" && this.#isInBackground) {
      this.#lateText += happening.delta;
    }
    this.#hasWorked ||= happening.type === "item";
    if (happening.type !== "item") {
      this.#tell(happening);
      return;
    }
    this.#tell({ ...happening, item: this.#described(happening.item) });
  };

  /** An item as the user sees it, the steps of a helper too. */
  #described(item: TurnItem): TurnItem {
    const described = withPlaces(withSkillRead(item, this.session), this.session);
    const { items } = described;
    return items ? { ...described, items: items.map((own) => this.#described(own)) } : described;
  }

  addReply(conversationId: string, text: string): void {
    this.modelInput.addReply(conversationId, text);
  }

  /** Something has happened on which the end of the turn may wait. */
  readonly noteProgress = (): void => this.#wake();

  /** Writes the prompt, and brings the session to what the turn wants. */
  async prepare(context: string | undefined, signal: AbortSignal): Promise<void> {
    const { session, input, options } = this;
    const { blocks, media } = await promptContent(input, context, session);
    this.#content = blocks;
    this.modelInput.attach(media);
    await saveMedia(session.home, session.media);
    this.#model = await chooseModel(session, input, signal, options.helper?.takesNearestModel);
    signal.throwIfAborted();
  }

  /** Gives the engine its prompt. Settles when nothing of its process is left. */
  async run(): Promise<Completed> {
    const { session, input } = this;
    const { connection, id: sessionId, version: engineVersion } = session;
    this.#isOpen = true;
    session.facts.open(this.tell);
    const contextCarried = this.#contextCarried && { contextCarried: true };
    this.tell({ type: "session", sessionId, engineVersion, ...contextCarried });

    let end: PromptEnd;
    let usage: Record<string, unknown> | undefined;
    try {
      const params = { sessionId, prompt: this.#content };
      const onAnswer = () => {
        this.#isAnswered = true;
        this.#isInBackground = this.hooks.isRootBusy || this.#steering > 0;
      };
      const waiting = { timeoutMs: 0, onAnswer };
      const answer = await connection.request("session/prompt", params, waiting);
      const stopReason = isRecord(answer) ? answer.stopReason : undefined;
      usage = usageOf(answer);
      if (stopReason === "end_turn") await this.#finishWork();
      end = endOf(stopReason, this.#isCancelled);
    } catch (error) {
      end = endAfter(error, this.#isCancelled);
    }
    await this.records?.settle();
    this.#disarmStop?.();
    this.#isInBackground = false;
    // An agent that may not ask its model ends without a word.
    const hasWorked = this.#hasWorked || input.prompt === compactMessage;
    if (end.status === "completed" && !hasWorked) this.#failure ??= endedEarly;
    if (this.#failure !== undefined) end = { status: "failed", error: this.#failure };
    if (end.status === "completed" && this.modelInput.isUnseen) {
      const error = "Zundra did not confirm that the attachment reached the model.";
      end = { status: "failed", error };
    }
    const counted = session.inference?.usage();
    if (counted) usage = { ...counted };
    this.#endInference?.();
    this.#closeItems(end.status);
    this.#isOpen = false;

    const { googleAccountId } = input;
    if (end.status === "completed" && googleAccountId !== undefined) {
      this.options.googleAccount?.noteVerifiedActivity(googleAccountId);
    }
    try {
      await session.retire();
    } catch {
      const error = "Zundra could not fully stop the owned agent process.";
      end = { status: "failed", error };
    }
    const model = this.#model && { model: this.#model.used };
    return {
      type: "completed",
      ...end,
      sessionId,
      engineVersion,
      ...model,
      ...(usage && { usage }),
    };
  }

  /** The engine leaves its work; if it doesn't, its process ends. */
  cancel(): void {
    if (this.#isCancelled) return;
    this.#isCancelled = true;
    this.records?.results.wake();
    // Nothing more is asked of its records.
    this.session.control.close();
    const { connection, id: sessionId } = this.session;
    try {
      connection.notify("session/cancel", { sessionId });
    } catch {
      // Then the prompt fails by itself.
    }
    this.questions.cancelAll();
    this.#wake();
    this.#disarmStop = this.#clock.after(cancelMs, () => {
      connection.stop().catch(() => undefined);
    });
  }

  /** Settles when the text is on its way to the model, or refused. */
  async steer(text: string): Promise<void> {
    if (!this.isActive) throw new Error("There is no running Zundra turn to steer.");
    if (this.questions.size > 0) {
      throw new Error("Answer the pending approval or form before steering this Zundra turn.");
    }
    if (text.trim() === "") return;
    // The engine answers only when all is done, but the next call of its model has the text.
    const isTaken = new Promise<void>((resolve) => this.#waitingForModel.push(resolve));
    await Promise.race([this.#sendFurther(text), isTaken]);
  }

  async #sendFurther(text: string): Promise<void> {
    const { connection, id: sessionId } = this.session;
    const params = { sessionId, prompt: [{ type: "text", text }] };
    this.#steering += 1;
    try {
      const answer = await connection.request("session/prompt", params, { timeoutMs: 0 });
      if (!isRecord(answer) || answer.stopReason !== "end_turn") {
        throw new Error("The active Zundra turn did not accept the steering message.");
      }
    } finally {
      this.#steering -= 1;
      this.#wake();
    }
  }

  /** Lets the engine ask its models from now on. Fails with a sentence for the user when nobody pays for that. */
  beginInference(): void {
    const { session, input } = this;
    const { offered = [], carrier } = this.#model ?? {};
    this.#endInference = session.inference?.beginTurn({
      billingSource: input.billingSource,
      model: input.model,
      effort: input.effort,
      offeredModels: [...offered, "gemini-3.1-flash-lite-preview", "gemini-3-flash-preview"],
      carrier,
      executionMode: input.executionMode,
      workflowKind: input.workflowKind,
      routingPrompt: input.routingPrompt,
      routingWirePrompt: input.prompt,
      onNetwork: (isThere) => this.#text.waitForNetwork(isThere),
    });
  }

  /** The prompt is answered, but helpers or commands may still work, and wake the agent again. */
  async #finishWork(): Promise<void> {
    await this.#deliverables.publish();
    this.#text.close();
    if (!this.#isInBackground) return;
    this.records?.follow();
    const lastStep = await this.#lastStep();
    await this.#waitForIdle();
    if (this.#isCancelled) return;
    if (!this.session.connection.running) throw new Error("The agent is gone.");
    await new Promise<void>((resolve) => void this.#clock.after(lastWordsMs, resolve));
    await this.#deliverables.publish();
    this.#text.close();
    if (lastStep !== undefined) await this.#showLastWords(lastStep);
  }

  /** Up to which everything was told. */
  async #lastStep(): Promise<number | undefined> {
    try {
      return (await this.hooks.transcript()).at(-1)?.step_index ?? -1;
    } catch (error) {
      // Without work in the background the engine says all over its line.
      if (this.hooks.isRootBusy) throw error;
      return undefined;
    }
  }

  async #waitForIdle(): Promise<void> {
    const { connection } = this.session;
    let isPatient = true;
    const disarm = this.#clock.after(steeringMs, () => {
      isPatient = false;
      this.#wake();
    });
    const mustWait = () => this.hooks.isRootBusy || (this.#steering > 0 && isPatient);
    while (mustWait() && !this.#isCancelled && connection.running) {
      await new Promise<void>((resolve) => (this.#wake = resolve));
    }
    disarm();
  }

  /** What the agent said after its answer stands only in what the engine writes down. */
  async #showLastWords(afterStep: number): Promise<void> {
    const { input, session } = this;
    for (const row of await this.hooks.transcript()) {
      const { step_index: step, type, status, content: text } = row;
      const isSaid = type === "PLANNER_RESPONSE" && status === "DONE" && typeof text === "string";
      if (step <= afterStep || !isSaid || text === "") continue;
      if (this.#lateText.includes(text.trim())) continue;
      const id = `${input.turnId}-native-${session.id}-${step}`;
      const item = { id, type: "agentMessage", status: "completed" };
      this.tell({ type: "item", item: { ...item, text: await this.#deliverables.placed(text) } });
    }
  }

  #closeItems(status: PromptEnd["status"]): void {
    const left = status === "interrupted" ? "interrupted" : "failed";
    this.questions.cancelAll();
    this.#deliverables.release();
    this.#text.close(status);
    this.calls.close(left);
    this.helpers.close(left);
    this.records?.close();
  }
}

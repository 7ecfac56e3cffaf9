import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { UserError } from "@zundra/protocol/user-error";
import { strayProcessesEnd } from "@zundra/system/launch-mark";
import { settlesWithin } from "@zundra/system/limits";
import type { CodexLine } from "../contracts/chat-routing.ts";
import type { RuntimeTurnInput, TurnHappening } from "../contracts/runtime-contract.ts";
import { turnPolicy } from "../permissions/permission-modes.ts";
import {
  type AnswerEngine,
  type AppServerMessage,
  CodexRpcError,
} from "./app-server-connection.ts";
import type { CodexTools } from "../contracts/codex-tools.ts";
import { callOwnTool } from "./dynamic-tools.ts";
import type { ThreadNews, TurnEndStatus } from "./thread-news.ts";
import { HelperWorker, ThreadWorker } from "./thread-worker.ts";
import { turnInput } from "./turn-input.ts";
import { TurnQuestions } from "./turn-questions.ts";

/** The tool takes no longer messages, but longer memories. In characters. */
const longestMessage = 1_000_000;

/** How long commands may need to end. */
const terminateMs = 1_000;

type Fields = Record<string, unknown>;

export interface CodexTurnOptions {
  input: RuntimeTurnInput;
  line: CodexLine;
  threadId: string;
  /** Where the turn works. */
  place: Fields;
  request: (method: string, params?: Fields, timeoutMs?: number) => Promise<unknown>;
  tell: (happening: TurnHappening) => void;
  /** How long the tool may need for what takes a moment. */
  patienceMs: number;
  tools?: CodexTools | undefined;
}

interface Outcome {
  status: TurnEndStatus;
  error?: string | undefined;
}

/**
 * A turn of a chat while the tool works on it. It is over when the chat's own agent and all of its helpers have
 * ended: whatever they do is seen, and can be stopped.
 */
export class CodexTurn {
  readonly #options: CodexTurnOptions;
  readonly #own: ThreadWorker;
  readonly #helpers = new Map<string, HelperWorker>();
  readonly #questions: TurnQuestions;
  /** What is waited for. Looked at after everything that the tool tells. */
  readonly #awaited = new Map<() => boolean, () => void>();
  /** How the chat's own agent has ended. */
  #outcome: Outcome | undefined;
  #lastError: string | undefined;
  /** The agent answers a message, and hasn't had to shorten the conversation for it. */
  #canShorten = false;
  #stopping: Promise<void> | undefined;
  #isOver = false;

  constructor(options: CodexTurnOptions) {
    this.#options = options;
    this.#own = new ThreadWorker(options.threadId);
    const { cwd } = options.input;
    this.#questions = new TurnQuestions({ cwd, tell: (told) => this.#tell(told) });
  }

  get threadId(): string {
    return this.#own.threadId;
  }

  /** Settles when the agent has begun to answer the turn's message. */
  async send(context: string): Promise<void> {
    const { prompt, attachments } = this.#options.input;
    const isLong = context.length + prompt.length > longestMessage;
    if (isLong) await this.tellEarlierTurns(context);
    const told = isLong ? [] : turnInput(context, []);
    this.#canShorten = true;
    await this.#begin([...told, ...turnInput(prompt, attachments)]);
  }

  /** Shortens what the thread remembers. */
  async compact(): Promise<void> {
    await this.#order("thread/compact/start", {});
  }

  /** Looks through the changes in the folder. */
  async review(): Promise<void> {
    const { place, input } = this.#options;
    // A review has no rights of its own: it would take those of the turn before.
    await this.#request("thread/settings/update", { ...rootless(place), ...turnPolicy(input) });
    const target = { type: "uncommittedChanges" };
    await this.#order("review/start", { target, delivery: "inline" });
  }

  /** Puts earlier turns into the thread, without an answer to them. */
  async tellEarlierTurns(text: string): Promise<void> {
    if (!text) return;
    const content = [{ type: "input_text", text }];
    const items = [{ type: "message", role: "user", content }];
    await this.#request("thread/inject_items", { items });
  }

  /** Gives the agent another message, also while only its helpers are at work. */
  async steer(text: string): Promise<void> {
    const own = this.#own;
    const input = turnInput(text, []);
    if (!(await this.#until(() => !own.isExpected))) throw new UserError("error.engineTimeout");
    if (own.work.state === "running") {
      try {
        await this.#request("turn/steer", { expectedTurnId: own.work.turnId, input });
        return;
      } catch (error) {
        if (!own.isIdle) throw error;
        // It ended just now.
      }
    }
    if (this.#isOver || this.#stopping) throw new Error("The turn has ended.");
    this.#outcome = undefined;
    await this.#begin(input);
  }

  /** Settles when nothing of the turn runs any more; fails when it goes on. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  /** Ends the turn for everybody else, whatever the tool does. */
  end({ status, error }: Outcome): void {
    this.#tell({ type: "completed", status, ...(error && { error }) });
    this.#isOver = true;
    this.#wake();
  }

  answer(requestId: string, answer: RequestAnswer): void {
    this.#questions.answer(requestId, answer);
  }

  /** Whether the thread works for this turn, or has just begun to. */
  owns(threadId: string, news?: ThreadNews): boolean {
    if (threadId === this.threadId || this.#helpers.has(threadId)) return true;
    return news?.type === "turn-started" && this.#own.known.has(news.rootTurnId);
  }

  hear(threadId: string, news: ThreadNews): void {
    const isOwn = threadId === this.threadId;
    const worker = isOwn ? this.#own : this.#helper(threadId);
    const wasIdle = worker.isIdle;
    for (const happening of worker.hear(news)) this.#tell(happening);
    if (isOwn) this.#hearOwn(news);
    if (!wasIdle && worker.isIdle) this.#settle();
    this.#wake();
  }

  hearQuestion(message: AppServerMessage, answer: AnswerEngine): void {
    const { method, params = {} } = message;
    if (method === "item/tool/call") {
      const { tools, input } = this.#options;
      void callOwnTool(tools, input, params).then(answer);
    } else {
      const asker = this.#helpers.get(String(params.threadId)) ?? this.#own;
      this.#questions.ask(message, answer, asker);
    }
  }

  withdrawQuestion(id: unknown): void {
    this.#questions.withdraw(id);
  }

  #hearOwn(news: ThreadNews): void {
    if (news.type === "usage") this.#tell({ type: "usage", usage: news.usage });
    if (news.type === "turn-ended") {
      const { status, error = this.#lastError, isTooLong } = news;
      const outcome = { status, ...(status === "failed" && { error }) };
      if (isTooLong && this.#canShorten && !this.#stopping) void this.#goOn(outcome);
      else this.#outcome = outcome;
    }
    if (news.type === "error") {
      const recovery = news.isOffline ? "offline" : "retrying";
      if (news.willRetry) this.#tell({ type: "recovery", recovery });
      else this.#lastError = news.message;
    }
    if (news.type === "item" && !news.isNew) this.#expectHelpers(news.item);
  }

  /** A helper that was called may begin only after the one who called it has ended. */
  #expectHelpers({ type, tool, receiverThreadIds }: Fields): void {
    if (type !== "collabAgentToolCall" || tool !== "spawnAgent") return;
    for (const id of Array.isArray(receiverThreadIds) ? receiverThreadIds : []) {
      this.#helper(String(id));
    }
  }

  #helper(threadId: string): HelperWorker {
    const known = this.#helpers.get(threadId);
    if (known) return known;
    const helper = new HelperWorker(threadId, this.#options.line);
    this.#helpers.set(threadId, helper);
    this.#tell(helper.card());
    void this.#askName(helper);
    void this.#expect(helper);
    return helper;
  }

  /** Waits no longer for a helper that doesn't begin. */
  async #expect(helper: HelperWorker): Promise<void> {
    if (await this.#until(() => !helper.isExpected)) return;
    helper.work = { state: "idle" };
    this.#settle();
  }

  async #askName(helper: HelperWorker): Promise<void> {
    const { threadId } = helper;
    const answer = await this.#options.request("thread/read", { threadId }).catch(() => ({}));
    const { agentNickname: name, agentRole: role } = (answer as { thread?: Fields }).thread ?? {};
    if (typeof name !== "string") return;
    this.#tell(helper.card({ name, ...(typeof role === "string" && { role }) }));
  }

  /** Ends the turn when nobody works on it any more. */
  #settle(): void {
    if (!this.#outcome || this.#stopping || this.#isOver) return;
    const { status } = this.#outcome;
    const isAtWork = this.#workers.some(({ isIdle }) => !isIdle);
    if (isAtWork && status === "completed") return;
    // Nobody waits any more for what the helpers find out.
    if (isAtWork || status === "interrupted") this.stop().catch(() => undefined);
    else this.end(this.#outcome);
  }

  get #workers(): ThreadWorker[] {
    return [this.#own, ...this.#helpers.values()];
  }

  async #stop(): Promise<void> {
    for (;;) {
      const working = this.#workers.filter(({ isIdle }) => !isIdle);
      if (working.length === 0) break;
      await Promise.all(working.map((worker) => this.#interrupt(worker)));
    }
    // The tool goes on with the commands of a turn that was interrupted.
    const clean = "thread/backgroundTerminals/clean";
    await Promise.all(
      this.#workers.map(async ({ threadId }) => {
        await this.#tellSoon(clean, { threadId }).catch(() => undefined);
        // It doesn't know of those that have left their group.
        const started = { mark: `CODEX_THREAD_ID=${threadId}` };
        const hasEnded = await strayProcessesEnd(started, "SIGTERM", terminateMs);
        if (!hasEnded) await strayProcessesEnd(started, "SIGKILL", terminateMs);
      }),
    );
    this.end(this.#outcome?.status === "failed" ? this.#outcome : { status: "interrupted" });
  }

  async #interrupt(worker: ThreadWorker): Promise<void> {
    // What hasn't begun can't be interrupted, and would begin.
    if (!(await this.#until(() => !worker.isExpected))) throw new UserError("error.engineTimeout");
    const { threadId, work } = worker;
    if (work.state !== "running") return;
    try {
      await this.#tellSoon("turn/interrupt", { threadId, turnId: work.turnId });
    } catch (error) {
      if (!(error instanceof CodexRpcError)) throw error;
      // It is not at work there, whatever it has told.
      worker.work = { state: "idle" };
    }
    const hasEnded = await this.#until(() => worker.work !== work);
    if (!hasEnded) throw new UserError("error.engineTimeout");
  }

  /** Asks for what takes the tool no more than a moment. */
  #tellSoon(method: string, params: Fields): Promise<unknown> {
    return this.#options.request(method, params, this.#options.patienceMs);
  }

  #request(method: string, params: Fields = {}): Promise<unknown> {
    return this.#options.request(method, { threadId: this.threadId, ...params });
  }

  /** Has the tool begin again with a shorter memory of the same. */
  async #goOn(outcome: Outcome): Promise<void> {
    this.#canShorten = false;
    await this.#begin([]).catch(() => this.end(outcome));
  }

  async #begin(input: readonly object[]): Promise<void> {
    const { place, input: turn } = this.#options;
    const { effort } = turn;
    await this.#order("turn/start", { input, ...place, ...turnPolicy(turn), effort });
  }

  /** Has the chat's own agent begin something. */
  async #order(method: string, params: Fields): Promise<void> {
    const own = this.#own;
    own.work = { state: "expected" };
    try {
      await this.#request(method, params);
    } catch (error) {
      own.work = { state: "idle" };
      throw error;
    }
  }

  #tell(happening: TurnHappening): void {
    if (!this.#isOver) this.#options.tell(happening);
  }

  #wake(): void {
    for (const [isTrue, resolve] of this.#awaited) if (this.#isOver || isTrue()) resolve();
  }

  /** Whether it comes true in time, or the turn is over before. */
  async #until(isTrue: () => boolean): Promise<boolean> {
    if (isTrue()) return true;
    const truth = new Promise<void>((resolve) => {
      this.#awaited.set(isTrue, resolve);
    });
    try {
      return await settlesWithin(truth, this.#options.patienceMs);
    } finally {
      this.#awaited.delete(isTrue);
    }
  }
}

/** Settings know no roots; the thread keeps those that it has. */
function rootless({ runtimeWorkspaceRoots: _roots, ...place }: Fields): Fields {
  return place;
}

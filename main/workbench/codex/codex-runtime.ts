import { tmpdir } from "node:os";
import { resolveGeminiModel } from "@zundra/protocol/models";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { BillingSource } from "@zundra/protocol/schemas";
import { UserError } from "@zundra/protocol/user-error";
import { CancelledError, withLimits } from "@zundra/system/limits";
import {
  type AgentReadiness,
  type AgentRuntime,
  type AgentSessions,
  type DraftInput,
  NoAccountError,
  type RuntimeEvent,
  type RuntimeTurnInput,
  type SideAnswer,
  type SideQuestionInput,
  type TurnHappening,
} from "../contracts/runtime-contract.ts";
import { SilentServers } from "../contracts/silent-servers.ts";
import { threadStart } from "../permissions/permission-modes.ts";
import type { AnswerEngine, AppServerMessage } from "./app-server-connection.ts";
import { CodexTurn } from "./codex-turn.ts";
import type { CodexEngine } from "./engine.ts";
import { tidyAfterSandbox } from "./sandbox-leftovers.ts";
import { SideThread } from "./side-thread.ts";
import { readThreadNews, type ThreadNews, threadOf } from "./thread-news.ts";
import { ThreadServers } from "./thread-servers.ts";
import { bindThread, enterNamespace, threadSessions } from "./thread-sessions.ts";
import { CodexThreads, type CodexThreadsOptions } from "./threads.ts";
import { turnInput } from "./turn-input.ts";

/** From the moment in which it is sent until everybody has heard of its end. */
interface ActiveTurn {
  input: RuntimeTurnInput;
  /** Where its commands may write. */
  folders: readonly string[];
  start: AbortController;
  turn?: CodexTurn;
  /** The tool knows what it is to do, and only it can end the turn. */
  isWithEngine: boolean;
}

export interface CodexRuntimeOptions extends CodexThreadsOptions {
  /** How long the tool may need for what takes a moment. */
  patienceMs?: number;
}

/** What is asked in a thread of its own, which nothing is kept of. */
interface BesideQuestion {
  place: Parameters<CodexThreads["place"]>[0];
  thread?: Record<string, unknown>;
  turn: Record<string, unknown>;
  onAsked?: () => void;
}

type Begin = (turn: CodexTurn, context: string) => Promise<void>;

/** Has one of the two Codex tools work on the turns of its chats. */
export class CodexRuntime implements AgentRuntime {
  readonly sessions: AgentSessions;
  readonly #engine: CodexEngine;
  readonly #options: CodexRuntimeOptions;
  readonly #patienceMs: number;
  readonly #threads: CodexThreads;
  readonly #active = new Map<string, ActiveTurn>();
  readonly #sideThreads = new Map<string, SideThread>();
  /** The last turn in each thread: what it has used may be told later. */
  readonly #lastTurns = new Map<string, { chatId: string; turnId: string }>();
  readonly #servers = new ThreadServers();
  readonly #silentServers = new SilentServers();
  readonly #listeners = new Set<(event: RuntimeEvent) => void>();

  constructor(options: CodexRuntimeOptions) {
    this.#options = options;
    this.#patienceMs = options.patienceMs ?? 10_000;
    this.#engine = options.engine;
    this.#threads = new CodexThreads(options);
    this.sessions = threadSessions(this.#engine.line, () => this.#engine.binding);
    this.#engine.rpc.on("message", (message, answer) => this.#hear(message, answer));
    this.#engine.rpc.on("stopped", () => this.#endAll());
  }

  get isBusy(): boolean {
    return this.#active.size > 0 || this.#sideThreads.size > 0;
  }

  async prepare(chat: ChatRecord): Promise<AgentReadiness> {
    await this.#engine.start();
    this.#engine.syncSkills();
    enterNamespace(chat, this.#engine.line, this.#engine.binding.namespace);
    return {};
  }

  warm(): Promise<void> {
    return this.#engine.start();
  }

  send(input: RuntimeTurnInput): Promise<void> {
    return this.#run(input, (turn, context) => turn.send(context));
  }

  compact(input: RuntimeTurnInput): Promise<void> {
    return this.#run(input, async (turn, context) => {
      await turn.tellEarlierTurns(context);
      await turn.compact();
    });
  }

  review(input: RuntimeTurnInput): Promise<void> {
    return this.#run(input, async (turn, context) => {
      await turn.tellEarlierTurns(context);
      await turn.review();
    });
  }

  async cancel(chatId: string): Promise<void> {
    const active = this.#active.get(chatId);
    if (!active) return;
    const { start, turn, isWithEngine } = active;
    if (!turn || !isWithEngine) {
      start.abort(new CancelledError("The turn was stopped before it began."));
      return;
    }
    try {
      await turn.stop();
    } catch (error) {
      if (await this.#engine.isAlive(this.#patienceMs)) throw error;
      // It serves none of its chats any more.
      await this.#engine.stop();
      turn.end({ status: "interrupted" });
      this.#endAll();
    }
  }

  answer(chatId: string, requestId: string, answer: RequestAnswer): void {
    const turn = this.#active.get(chatId)?.turn;
    if (!turn) throw new UserError("error.requestExpired");
    turn.answer(requestId, answer);
  }

  async steer(chatId: string, text: string): Promise<void> {
    const turn = this.#active.get(chatId)?.turn;
    if (!turn) throw new Error("The turn has ended.");
    await turn.steer(text);
  }

  async fork(from: ChatRecord, to: ChatRecord): Promise<void> {
    await this.prepare(from);
    if (!from.threadId) return;
    const { binding, line } = this.#engine;
    const { model = "", engineSeenTurns = from.turns.length } = from;
    const wanted = resolveGeminiModel(model)?.id ?? model;
    const threadId = await this.#threads.fork(from, wanted);
    bindThread(to, line, binding, threadId, engineSeenTurns);
  }

  askSideQuestion(
    { cwd, model, effort, prompt }: SideQuestionInput,
    signal: AbortSignal,
    onDelta: (text: string) => void,
    onThoughtDelta: (text: string) => void,
  ): Promise<SideAnswer> {
    const side = new SideThread({ onDelta, onThoughtDelta });
    return this.#askBeside(side, signal, {
      place: { cwd, extraDirs: [], model },
      turn: { input: turnInput(prompt, []), effort: effort === "auto" ? "medium" : effort },
    });
  }

  async draft(
    { cwd, model, system, schema, data }: DraftInput,
    signal: AbortSignal,
    onAsked: (billing: BillingSource) => void,
  ): Promise<SideAnswer> {
    await this.#engine.start();
    const { account } = (await this.#engine.request("account/read", { refreshToken: false })) as {
      account?: { type?: string } | null;
    };
    if (!account) throw new NoAccountError("Sign in to Codex first.");
    signal.throwIfAborted();
    return this.#askBeside(new SideThread({ onlyWrites: true }), signal, {
      place: { cwd, extraDirs: [], model },
      thread: { developerInstructions: system, dynamicTools: [] },
      turn: { input: turnInput(data, []), model, effort: "low", outputSchema: schema },
      onAsked: () => onAsked(account.type === "apiKey" ? "openai-api" : "codex-account"),
    });
  }

  async #askBeside(
    side: SideThread,
    signal: AbortSignal,
    { place, thread: more, turn, onAsked }: BesideQuestion,
  ): Promise<SideAnswer> {
    await this.#engine.start();
    signal.throwIfAborted();
    const engine = this.#engine;
    const { thread } = (await engine.request("thread/start", {
      ...(await this.#threads.place(place)),
      modelProvider: engine.binding.provider,
      ...threadStart(),
      ephemeral: true,
      config: engine.toollessConfig,
      ...more,
    })) as { thread: { id: string } };
    const threadId = thread.id;
    this.#sideThreads.set(threadId, side);
    try {
      signal.throwIfAborted();
      onAsked?.();
      await engine.request("turn/start", { threadId, ...turn });
      return await withLimits({ signal }, () => side.answer);
    } finally {
      this.#sideThreads.delete(threadId);
      this.#drop(threadId, side.turnId);
    }
  }

  /** The title is for the tool's own lists; nothing depends on it. */
  rename({ threadId, title: name }: ChatRecord): void {
    if (!threadId || !this.#engine.rpc.running) return;
    this.#engine.request("thread/name/set", { threadId, name }).catch(() => {});
  }

  async forget({
    id,
    sessions,
  }: Parameters<NonNullable<AgentRuntime["forget"]>>[0]): Promise<void> {
    await this.#threads.end(id, sessions);
  }

  /** Of one chat or of all: the next turn brings the thread back with what has changed. */
  forgetLoaded(chatId?: string): void {
    this.#threads.forget(chatId);
  }

  /** An answer in the thread waits for the network, or does no more. */
  hearNetwork(threadId: string, isThere: boolean): void {
    this.#hearNews(threadId, { type: "error", message: "", willRetry: true, isOffline: !isThere });
  }

  onEvent(listener: (event: RuntimeEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Ends the tool while it has nothing to do, not even a command that an agent left running. Tells whether it did. */
  async rest(): Promise<boolean> {
    if (!this.#engine.rpc.running) return true;
    if (await this.#threads.haveCommands().catch(() => true)) return false;
    return this.#engine.rest();
  }

  async stop(): Promise<void> {
    for (const { start } of this.#active.values()) {
      start.abort(new CancelledError("The workbench is stopping."));
    }
    const stopped = [...this.#active.values()];
    await this.#engine.stop();
    this.#endAll("interrupted");
    await Promise.all(stopped.map((turn) => this.#tidyAfter(turn)));
  }

  async #run(input: RuntimeTurnInput, begin: Begin): Promise<void> {
    const { chatId, turnId, sessionId } = input;
    if (this.#active.has(chatId)) throw new UserError("error.chatBusy");
    const start = new AbortController();
    const active: ActiveTurn = { input, folders: [], start, isWithEngine: false };
    this.#active.set(chatId, active);
    const step = <Result>(work: Promise<Result>) => withLimits(start, () => work);
    try {
      await step(this.#engine.start());
      if (!this.#threads.isLoaded(input)) this.#servers.forget(sessionId);
      const thread = await step(this.#threads.open(input));
      const place = await step(this.#threads.place(input));
      active.folders = place.runtimeWorkspaceRoots;
      const { line } = this.#engine;
      const turn = (active.turn = new CodexTurn({
        input,
        line,
        place,
        threadId: thread.id,
        request: (...order) => this.#engine.request(...order),
        tell: (happening) => this.#tell(active, happening),
        patienceMs: this.#patienceMs,
        tools: input.host?.tools ?? this.#options.tools,
      }));
      this.#lastTurns.set(thread.id, { chatId, turnId });
      const isLost = thread.isNew && sessionId !== undefined;
      const context = isLost ? input.fullContext() : (input.context ?? "");
      const told = isLost && { contextCarried: true };
      this.#tell(active, { type: "session", sessionId: thread.id, ...told });
      const hasServers = this.#engine.hasToolServers;
      if (hasServers) await step(this.#servers.started(thread.id));
      this.#tellFailedServers(active);
      await step(input.mayWrite);
      active.isWithEngine = true;
      await begin(turn, context);
    } catch (error) {
      if (this.#active.get(chatId) === active) this.#active.delete(chatId);
      throw error;
    }
  }

  #tell(active: ActiveTurn, happening: TurnHappening): void {
    const { chatId, turnId } = active.input;
    if (happening.type === "completed") {
      this.#active.delete(chatId);
      this.#threads.release((id) => !this.#active.has(id)).catch(() => {});
      void this.#tidyAfter(active);
    }
    this.#emit({ ...happening, chatId, turnId });
  }

  /** Where another turn works, a sandbox may begin at any moment; it is tidied after that one. */
  #tidyAfter({ folders }: ActiveTurn): Promise<void> {
    return tidyAfterSandbox(() => {
      const used = new Set([...this.#active.values()].flatMap((turn) => turn.folders));
      return used.size > 0 ? folders.filter((path) => !used.has(path)) : [...folders, tmpdir()];
    });
  }

  #emit(event: RuntimeEvent): void {
    for (const listener of this.#listeners) listener(event);
  }

  #hear(message: AppServerMessage, answer?: AnswerEngine): void {
    const threadId = threadOf(message) ?? "";
    if (answer) this.#hearQuestion(threadId, message, answer);
    else if (message.method === "serverRequest/resolved") {
      this.#turnOf(threadId)?.withdrawQuestion(message.params?.requestId);
    } else if (message.method === "mcpServer/startupStatus/updated") {
      this.#hearServer(threadId, message.params ?? {});
    } else {
      const news = readThreadNews(message);
      if (news) this.#hearNews(threadId, news);
    }
  }

  #hearServer(threadId: string, server: Record<string, unknown>): void {
    this.#servers.hear(threadId, server);
    if (server.status !== "failed") return;
    for (const active of this.#active.values()) {
      if (active.turn?.threadId === threadId) this.#tellFailedServers(active);
    }
  }

  #tellFailedServers(active: ActiveTurn): void {
    const failed = this.#servers.failed(active.turn?.threadId ?? "");
    const { chatId } = active.input;
    this.#silentServers.tell(chatId, failed, (happening) => this.#tell(active, happening));
  }

  #hearQuestion(threadId: string, message: AppServerMessage, answer: AnswerEngine): void {
    const turn = this.#turnOf(threadId);
    if (message.method === "currentTime/read") {
      answer({ result: { currentTimeAt: Math.floor(Date.now() / 1000) } });
    } else if (turn) {
      turn.hearQuestion(message, answer);
    } else {
      this.#sideThreads.get(threadId)?.hearQuestion();
      answer({ refusal: "No active chat owns this request" });
    }
  }

  #hearNews(threadId: string, news: ThreadNews): void {
    const listener = this.#sideThreads.get(threadId);
    const turn = this.#turnOf(threadId, news);
    const last = this.#lastTurns.get(threadId);
    if (listener) listener.hear(news);
    else if (turn) turn.hear(threadId, news);
    else if (news.type === "turn-started") this.#drop(threadId, news.turnId);
    else if (last && news.type === "usage")
      this.#emit({ ...last, type: "usage", usage: news.usage });
  }

  #turnOf(threadId: string, news?: ThreadNews): CodexTurn | undefined {
    for (const { turn } of this.#active.values()) if (turn?.owns(threadId, news)) return turn;
    return undefined;
  }

  /** Ends work that nobody has asked for, or asks for any more. */
  #drop(threadId: string, turnId: string | undefined): void {
    if (turnId === undefined || !this.#engine.rpc.running) return;
    this.#engine.request("turn/interrupt", { threadId, turnId }).catch(() => {});
  }

  /** The tool has ended, and its turns with it. */
  #endAll(status: "failed" | "interrupted" = "failed"): void {
    const error = new UserError("error.engineStopped");
    for (const { turn } of this.#active.values()) {
      turn?.end({ status, ...(status === "failed" && { error: error.message }) });
    }
    for (const side of this.#sideThreads.values()) side.fail(error);
    this.#lastTurns.clear();
    this.#servers.clear();
  }
}

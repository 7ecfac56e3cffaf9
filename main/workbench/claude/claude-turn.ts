import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import { UserError } from "@zundra/protocol/user-error";
import { isRecord } from "@zundra/protocol/values";
import { type Clock, systemClock } from "@zundra/system/clock";
import { settlesWithin } from "@zundra/system/limits";
import { noMail, type PeerMail } from "../contracts/peer-mail.ts";
import type { RuntimeTurnInput, TurnHappening } from "../contracts/runtime-contract.ts";
import { type ClaudeNews, type ClaudeResult, initializeId, serversId } from "./claude-news.ts";
import { type ClaudeEnd, ClaudeProcess, type ClaudeStart, resultError } from "./claude-process.ts";
import { guardCall, guardedTools } from "./call-guard.ts";
import { type ClaudeSession, hasFullAccess, mayOnlyLook } from "./turn-arguments.ts";
import { type ClaudeQuestion, refusalOf, replyTo, requestForUser } from "./questions.ts";
import { ClaudeTurnItems, type ItemNews } from "./turn-items.ts";
import { TurnUsage } from "./turn-usage.ts";
import { userMessage } from "./user-message.ts";

/** What other chats have written to this one meanwhile. */
export type PeerBoundary = (chatId: string, turnId: string) => PeerMail | Promise<PeerMail>;

export interface ClaudeTurnOptions {
  input: RuntimeTurnInput;
  session: ClaudeSession;
  start: ClaudeStart;
  peerBoundary?: PeerBoundary | undefined;
  tell: (happening: TurnHappening) => void;
  /** Hears of tool servers that the turn has to do without. */
  onSilentServers?: ((names: readonly string[]) => void) | undefined;
  clock?: Clock | undefined;
}

export type ClaudeTurnEnd = Pick<
  Extract<TurnHappening, { type: "completed" }>,
  "status" | "error" | "usage"
>;

/** The tool has no session of this name any more. */
export class LostSessionError extends Error {
  override name = "LostSessionError";
}

const peerHook = "zundra_peer_boundary";
const guardHook = "zundra_call_guard";
const initializeMs = 30_000;
/** The tool holds its session until it has ended. */
const closingMs = 5_000;
/** How long the tool may need to leave its work. */
const interruptMs = 500;

/** One turn of a chat, in a Claude Code of its own. */
export class ClaudeTurn {
  /** The tool has ended, with all that it started. */
  readonly ended: Promise<ClaudeTurnEnd>;
  readonly #options: ClaudeTurnOptions;
  readonly #clock: Clock;
  readonly #process: ClaudeProcess;
  readonly #items = new ClaudeTurnItems();
  readonly #usage = new TurnUsage();
  readonly #initialized: Promise<void>;
  #settleInitialized: (error?: Error) => void = () => undefined;
  /** Settles with the first result. */
  readonly #answered: Promise<void>;
  #settleAnswered: () => void = () => undefined;
  readonly #questions = new Map<string, ClaudeQuestion>();
  /** Helpers that work on beside the agent. */
  readonly #tasks = new Set<string>();
  #isIdle = true;
  #sessionId: string | undefined;
  /** The last one: helpers that are done make the agent speak again. */
  #result: ClaudeResult | undefined;
  #hasMessage = false;
  #isStopped = false;
  #isClosing = false;
  /** All was said, and the tool only had to end. */
  #isForced = false;

  constructor(options: ClaudeTurnOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#initialized = new Promise((resolve, reject) => {
      this.#settleInitialized = (error) => (error ? reject(error) : resolve());
    });
    this.#initialized.catch(() => {});
    this.#answered = new Promise((resolve) => {
      this.#settleAnswered = resolve;
    });
    this.#process = new ClaudeProcess(options.start, (news) => this.#hear(news), this.#clock);
    this.ended = this.#process.ended.then((end) => this.#finish(end));
    const hooks = {
      ...(options.peerBoundary && { PostToolUse: [{ hookCallbackIds: [peerHook] }] }),
      ...(!hasFullAccess(options.input) && {
        PreToolUse: [{ matcher: guardedTools, hookCallbackIds: [guardHook] }],
      }),
    };
    this.#process.ask(initializeId, { subtype: "initialize", hooks, forwardSubagentText: true });
  }

  /** Settles when the agent has got its message. */
  async begin(context: string | undefined): Promise<void> {
    const { input, session } = this.#options;
    const disarm = this.#clock.after(initializeMs, () =>
      this.#settleInitialized(new Error("Claude Code did not initialize in time.")),
    );
    try {
      await this.#initialized;
    } finally {
      disarm();
    }
    const content = await userMessage(input, context);
    await input.mayWrite;
    this.#hasMessage = true;
    this.#process.say({
      type: "user",
      session_id: session.id,
      message: { role: "user", content },
      parent_tool_use_id: null,
    });
  }

  answer(requestId: string, answer: RequestAnswer): void {
    const question = this.#questions.get(requestId);
    if (!question) throw new UserError("error.requestExpired");
    this.#questions.delete(requestId);
    this.#process.reply(requestId, replyTo(question, answer));
    this.#closeWhenDone();
  }

  /** Settles when the tool has ended, with all that it started. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    if (this.#hasMessage) {
      // Told by a signal alone, it would still ask its model what to do about the end of its commands.
      this.#process.ask("zundra_interrupt", { subtype: "interrupt" });
      await settlesWithin(this.#answered, interruptMs);
    }
    await this.#process.stop();
    await this.ended;
  }

  #hear(news: ClaudeNews): void {
    switch (news.type) {
      case "initialized":
        this.#settleInitialized(
          news.error === undefined
            ? undefined
            : new Error("Claude Code rejected the SDK initialization."),
        );
        break;
      case "session":
        if (news.sessionId === this.#sessionId) break;
        this.#sessionId = news.sessionId;
        this.#options.tell({ type: "session", sessionId: news.sessionId });
        this.#options.onSilentServers?.(news.failedServers);
        break;
      case "silent-servers":
        this.#options.onSilentServers?.(news.names);
        break;
      case "state":
        this.#isIdle = news.isIdle;
        break;
      case "question":
        this.#ask(news);
        break;
      case "question-withdrawn":
        if (!this.#questions.delete(news.id)) break;
        this.#options.tell({ type: "request-cancelled", requestId: news.id });
        break;
      case "result":
        this.#result = news;
        this.#settleAnswered();
        this.#usage.addResult(news.usage);
        break;
      case "usage":
        if (news.helper === undefined) this.#usage.changeStep(news.usage);
        break;
      default:
        this.#hearWork(news);
    }
    this.#closeWhenDone();
  }

  #hearWork(news: ItemNews): void {
    if (news.type === "message" && news.helper === undefined) this.#usage.beginStep(news.usage);
    if (news.type === "task" && news.state === "started") this.#tasks.add(news.taskId);
    else if (news.type === "task") this.#tasks.delete(news.taskId);
    // How the work ends after a stop says nothing about the work.
    if (this.#isStopped) return;
    for (const happening of this.#items.hear(news)) this.#options.tell(happening);
  }

  #ask(question: ClaudeQuestion): void {
    const { id, subtype, request } = question;
    const { input, tell } = this.#options;
    if (subtype === "hook_callback" && request.callback_id === peerHook) {
      void this.#bringMail(id, request.input);
      return;
    }
    if (subtype === "hook_callback" && request.callback_id === guardHook) {
      const { cwd, extraDirs, scope } = input;
      const folders = scope === "computer" ? ["/"] : [cwd, ...extraDirs];
      const guarded = guardCall(request.input, mayOnlyLook(input), folders);
      void guarded.then((reply) => this.#process.reply(id, reply));
      return;
    }
    const refusal = refusalOf(question, mayOnlyLook(input));
    if (refusal) {
      this.#process.reply(id, refusal);
    } else if (!this.#isStopped) {
      this.#questions.set(id, question);
      tell({ type: "request", request: requestForUser(question, input.cwd) });
    }
  }

  /** Between two of its steps, the agent hears what other chats want of it. */
  async #bringMail(id: string, call: unknown): Promise<void> {
    const { peerBoundary, input } = this.#options;
    const isForAgent = isRecord(call) && call.agent_id === undefined && !this.#isStopped;
    try {
      const mail = isForAgent ? await peerBoundary?.(input.chatId, input.turnId) : undefined;
      const { text, putBack } = mail ?? noMail;
      const output = { hookEventName: "PostToolUse", additionalContext: text };
      const response = text ? { hookSpecificOutput: output } : {};
      if (!this.#process.reply(id, { response })) putBack();
    } catch {
      const error = "Peer mailbox delivery unavailable; the memo remains queued.";
      this.#process.reply(id, { error });
    }
  }

  /** The tool ends when it has nothing more to read. */
  #closeWhenDone(): void {
    const isDone = this.#result && this.#isIdle && this.#questions.size + this.#tasks.size === 0;
    if (!isDone || this.#isClosing) return;
    this.#isClosing = true;
    // Those that were only slow have joined the turn meanwhile.
    this.#process.ask(serversId, { subtype: "mcp_status" });
    this.#process.closeInput();
    const disarm = this.#clock.after(closingMs, () => {
      this.#isForced = true;
      this.#process.stop().catch(() => {});
    });
    void this.ended.finally(disarm);
  }

  #finish({ code, error }: ClaudeEnd): ClaudeTurnEnd {
    const result = this.#result;
    const usage = this.#usage.report;
    this.#settleAnswered();
    const isLost = !this.#options.session.isNew && (result?.errors.length ?? 0) > 0;
    const why = error ?? resultError(result, code);
    this.#settleInitialized(isLost ? new LostSessionError(why) : new Error(why));
    const told = usage && { usage };
    if (this.#isStopped) return { status: "interrupted", ...told };
    const hasFailed = error || !result || result.isError || (code !== 0 && !this.#isForced);
    return hasFailed ? { status: "failed", error: why, ...told } : { status: "completed", ...told };
  }
}

import { rmSync } from "node:fs";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { BillingSource } from "@zundra/protocol/schemas";
import { UserError } from "@zundra/protocol/user-error";
import { CancelledError, withLimits } from "@zundra/system/limits";
import { isUuid } from "../uuid.ts";
import { agentSessions } from "../contracts/agent-sessions.ts";
import {
  type AgentReadiness,
  type AgentRuntime,
  type DraftInput,
  NoAccountError,
  type RuntimeEvent,
  type RuntimeTurnInput,
  type SideAnswer,
  type SideQuestionInput,
  type TurnHappening,
} from "../contracts/runtime-contract.ts";
import { SilentServers } from "../contracts/silent-servers.ts";
import { signedOut } from "./claude-process.ts";
import { ClaudeTurn, LostSessionError, type PeerBoundary } from "./claude-turn.ts";
import type { ClaudeLauncher } from "./launcher.ts";
import {
  checkFullAccess,
  type ClaudeSession,
  geminiVariables,
  turnArguments,
  writeTurnFiles,
} from "./turn-arguments.ts";
import { askSideQuestion, draftQuestion } from "./side-question.ts";
import { compactMessage } from "./user-message.ts";

/** The tool asks its maker ten times by itself, which is over after three minutes without a network. */
const patience = { CLAUDE_CODE_MAX_RETRIES: "16" };

const updated = "Claude Code was updated — continuing with your chat history.";

export interface ClaudeRuntimeOptions {
  launcher: ClaudeLauncher;
  /** What a turn needs besides the tool; fails with a sentence for the user. */
  prepare: () => Promise<Omit<AgentReadiness, "engineVersion">>;
  /** Who pays on the user's own account; nothing while nobody is signed in there. */
  payer?: (() => Promise<AgentReadiness["nativeBilling"]>) | undefined;
  /** The account that the tool works on is no longer signed in. */
  onSignedOut?: (() => void) | undefined;
  peerBoundary?: PeerBoundary | undefined;
  /** What the agent must know to work together with other chats. */
  instructions?: string | undefined;
}

/** From the moment in which it is sent until everybody has heard of its end. */
interface ActiveTurn {
  input: RuntimeTurnInput;
  start: AbortController;
  turn?: ClaudeTurn;
  /** Settles when nothing of it is left. */
  over: Promise<unknown>;
}

/** Has Claude Code work on the turns of its chats, each turn in a process of its own. */
export class ClaudeRuntime implements AgentRuntime {
  readonly choosesEffort = true;
  readonly compactMessage = compactMessage;
  readonly sessions;
  readonly #options: ClaudeRuntimeOptions;
  readonly #active = new Map<string, ActiveTurn>();
  readonly #silentServers = new SilentServers();
  readonly #listeners = new Set<(event: RuntimeEvent) => void>();

  constructor(options: ClaudeRuntimeOptions) {
    this.#options = options;
    const key = options.launcher.isNative ? "claude-native" : "claude";
    this.sessions = agentSessions(() => key);
  }

  async prepare(chat: ChatRecord): Promise<AgentReadiness> {
    const { launcher, prepare } = this.#options;
    const { tool } = await launcher.open();
    const readiness = { engineVersion: tool.version, ...(await prepare()) };
    const isUpdated = this.sessions.find(chat, {}) && !this.sessions.find(chat, readiness);
    return { ...readiness, ...(isUpdated && { transition: updated }) };
  }

  async send(input: RuntimeTurnInput): Promise<void> {
    const { chatId } = input;
    if (this.#active.has(chatId))
      throw new Error("This chat already has a running Claude Code turn.");
    const active: ActiveTurn = { input, start: new AbortController(), over: Promise.resolve() };
    this.#active.set(chatId, active);
    const begun = this.#begin(input, active);
    active.over = begun.catch(() => {});
    try {
      const turn = await begun;
      active.over = turn.ended.then((end) => this.#tell(input, { type: "completed", ...end }));
    } catch (error) {
      this.#active.delete(chatId);
      throw error;
    }
  }

  async cancel(chatId: string): Promise<void> {
    const active = this.#active.get(chatId);
    if (!active) return;
    active.start.abort(new CancelledError("Claude Code stopped before the turn started."));
    await active.turn?.stop();
    await active.over;
  }

  answer(chatId: string, requestId: string, answer: RequestAnswer): void {
    const turn = this.#active.get(chatId)?.turn;
    if (!turn) throw new UserError("error.requestExpired");
    turn.answer(requestId, answer);
  }

  askSideQuestion(
    input: SideQuestionInput,
    signal: AbortSignal,
    onDelta: (text: string) => void,
    onThoughtDelta: (text: string) => void,
  ): Promise<SideAnswer> {
    return askSideQuestion(this.#options.launcher, input, { signal, onDelta, onThoughtDelta });
  }

  async draft(
    input: DraftInput,
    signal: AbortSignal,
    onAsked: (billing: BillingSource) => void,
  ): Promise<SideAnswer> {
    const { payer, launcher } = this.#options;
    const billing = await payer?.();
    if (!billing) throw new NoAccountError("Sign in to Claude first.");
    signal.throwIfAborted();
    onAsked(billing);
    return askSideQuestion(launcher, draftQuestion(input), { signal });
  }

  /** An answer for the turn waits for the network, or does no more. */
  hearNetwork(searchOwner: string, isThere: boolean): void {
    const active = [...this.#active.values()].find(
      ({ input }) => input.searchOwner === searchOwner,
    );
    const recovery = isThere ? "retrying" : "offline";
    if (active) this.#tell(active.input, { type: "recovery", recovery });
  }

  onEvent(listener: (event: RuntimeEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  async stop(): Promise<void> {
    const ends = [...this.#active.keys()].map((chatId) => this.cancel(chatId));
    await Promise.all(ends);
  }

  /** Settles when the agent has its message. */
  async #begin(input: RuntimeTurnInput, active: ActiveTurn): Promise<ClaudeTurn> {
    const { sessionId } = input;
    if (sessionId === undefined) return this.#beginIn(newSession(), input, active);
    if (!isUuid(sessionId)) return this.#beginIn(newSession(), input, active, true);
    try {
      return await this.#beginIn({ id: sessionId, isNew: false }, input, active);
    } catch (error) {
      if (!(error instanceof LostSessionError)) throw error;
      return this.#beginIn(newSession(), input, active, true);
    }
  }

  async #beginIn(
    session: ClaudeSession,
    input: RuntimeTurnInput,
    active: ActiveTurn,
    contextCarried = false,
  ): Promise<ClaudeTurn> {
    const { launcher } = this.#options;
    const { peerBoundary } = input.host ?? this.#options;
    const { instructions } = input.host?.tools ?? this.#options;
    const { signal } = active.start;
    const context = contextCarried ? input.fullContext() : input.context;
    const claude = await launcher.open();
    const facts = {
      engineVersion: claude.tool.version,
      ...(contextCarried && { contextCarried }),
    };
    const tell = (happening: TurnHappening) =>
      this.#tell(input, happening.type === "session" ? { ...happening, ...facts } : happening);
    const files = writeTurnFiles(input, claude.folders);
    let turn: ClaudeTurn | undefined;
    try {
      const args = turnArguments(input, session, claude.folders, files, instructions);
      const variables = launcher.isNative ? patience : geminiVariables(input);
      const start = await launcher.start(claude, args, input.cwd, variables);
      checkFullAccess(input, start.env);
      signal.throwIfAborted();
      const onSilentServers = (names: readonly string[]) =>
        this.#silentServers.tell(input.chatId, names, tell);
      const started = new ClaudeTurn({
        input,
        session,
        start,
        peerBoundary,
        tell,
        onSilentServers,
      });
      turn = started;
      active.turn = started;
      await withLimits({ signal }, () => started.begin(context));
      return started;
    } catch (error) {
      delete active.turn;
      await turn?.stop().catch(() => {});
      throw error;
    } finally {
      // The tool has read it, and it may hold keys.
      rmSync(files.toolServers, { force: true });
    }
  }

  #tell({ chatId, turnId }: RuntimeTurnInput, happening: TurnHappening): void {
    if (happening.type === "completed") {
      this.#active.delete(chatId);
      if (happening.error === signedOut) this.#options.onSignedOut?.();
    }
    const event: RuntimeEvent = { ...happening, chatId, turnId };
    for (const listener of this.#listeners) listener(event);
  }
}

const newSession = (): ClaudeSession => ({ id: crypto.randomUUID(), isNew: true });

import { t } from "@zundra/localization/strings";
import type { RequestAnswer } from "@zundra/protocol/records/chat-input";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { GoogleBilling } from "@zundra/protocol/records/choices";
import { CancelledError } from "@zundra/system/limits";
import { agentSessions } from "../contracts/agent-sessions.ts";
import type {
  AgentReadiness,
  AgentRuntime,
  AgentTasks,
  ReadImage,
  RuntimeEvent,
  RuntimeTurnInput,
  SideAnswer,
  SideQuestionInput,
  TurnHappening,
} from "../contracts/runtime-contract.ts";
import type { EngineRuntimeOptions } from "./engine-options.ts";
import type { EngineSession } from "./session/engine-session.ts";
import { forgetHomes } from "./home/private-files.ts";
import { isPathId } from "./session/session-binding.ts";
import { compactMessage } from "./session/session-request.ts";
import { startSession } from "./session/session-start.ts";
import { answerBeside } from "./side-question.ts";
import { EnginePrompt } from "./turn/engine-prompt.ts";
import { answerRequest } from "./turn/engine-requests.ts";
import { endAfter } from "./turn/prompt-end.ts";

/** From the moment in which it is sent until everybody has heard of its end. */
interface ActiveTurn {
  /** Not a Google account. */
  isPaidByKey: boolean;
  start: AbortController;
  session?: EngineSession;
  prompt?: EnginePrompt;
  /** Settles when nothing of it is left. */
  over: Promise<unknown>;
}

const refused = { decision: "deny", terminationBehavior: "terminate" } as const;
const modelId = /^(?:auto|gemini-[a-z0-9][a-z0-9.-]{0,100})$/;
const effort = /^[\w-]{1,40}$/;
const agentName = /^[a-zA-Z0-9][\w-]{0,79}$/;

/** Has the program's own engine work on the turns of its chats, each prompt in a process of its own. */
export class EngineRuntime implements AgentRuntime {
  readonly transport = "acp";
  readonly choosesEffort = true;
  readonly hasCommands = true;
  readonly compactMessage = compactMessage;
  readonly sessions = agentSessions(() => "zundra-acp");
  readonly #options: EngineRuntimeOptions;
  readonly #active = new Map<string, ActiveTurn>();
  readonly #listeners = new Set<(event: RuntimeEvent) => void>();
  readonly #told = new Set<string>();
  #stopping: Promise<void> | undefined;

  constructor(options: EngineRuntimeOptions) {
    this.#options = options;
  }

  paidBy(chat: ChatRecord): GoogleBilling | undefined {
    return this.#options.subscription?.paidBy(chat);
  }

  async prepare(chat: ChatRecord): Promise<AgentReadiness> {
    const { resolve, subscription, hasMainAgent } = this.#options;
    if (chat.customAgent && hasMainAgent?.(chat.customAgent) === false) {
      throw new Error(
        "The selected custom agent is unavailable. Choose an existing main agent in Customizations.",
      );
    }
    const program = await resolve();
    if (!program) throw new Error("Set up Zundra in Settings to continue.");
    const engineVersion = program.version;
    const googleAccountId = await subscription?.accountForTurn();
    const sessionKey = googleAccountId && subscription?.sessionKey(googleAccountId);
    if (sessionKey) return { engineVersion, googleAccountId, sessionKey };
    const last = chat.turns.findLast(({ completedAt }) => completedAt);
    const isPlanGone = subscription?.isPreferred && last?.billingSource === "google-subscription";
    return { engineVersion, ...(isPlanGone && { transition: t("local.google.otherPays") }) };
  }

  async send(given: RuntimeTurnInput): Promise<void> {
    const { chatId } = given;
    checkInput(given);
    if (this.#stopping) throw new Error("The Zundra runtime is shutting down.");
    if (this.#active.has(chatId)) throw new Error("Zundra is already running in this chat.");
    const active: ActiveTurn = {
      isPaidByKey: given.googleAccountId === undefined,
      start: new AbortController(),
      over: Promise.resolve(),
    };
    this.#active.set(chatId, active);
    const begun = this.#begin(given, active);
    active.over = begun.catch(() => undefined);
    try {
      const prompt = await begun;
      active.prompt = prompt;
      active.over = this.#finish(given, prompt);
      // Somebody may have stopped the turn in the very moment in which it began.
      if (active.start.signal.aborted) prompt.cancel();
    } catch (error) {
      this.#active.delete(chatId);
      if (!active.start.signal.aborted) throw error;
      throw new CancelledError("The Zundra turn was cancelled before it started.", {
        cause: error,
      });
    }
  }

  async cancel(chatId: string): Promise<void> {
    const active = this.#active.get(chatId);
    if (!active) return;
    active.start.abort(new CancelledError("Zundra turn cancelled."));
    active.prompt?.cancel();
    while (this.#active.get(chatId) === active) await active.over;
  }

  answer(chatId: string, requestId: string, answer: RequestAnswer): void {
    const prompt = this.#active.get(chatId)?.prompt;
    if (!prompt?.isActive) throw new Error("This Zundra request is no longer active.");
    prompt.questions.answer(requestId, answer);
  }

  async steer(chatId: string, text: string): Promise<void> {
    const prompt = this.#active.get(chatId)?.prompt;
    if (!prompt) throw new Error("There is no running Zundra turn to steer.");
    await prompt.steer(text);
  }

  readonly tasks: AgentTasks = {
    refresh: async (chatId) => {
      await this.#working(chatId)?.records?.refresh();
    },
    act: async (chatId, workerId, action, text) => {
      const prompt = this.#working(chatId);
      if (!prompt?.helpers.has(workerId) || !prompt.records) {
        throw new Error("This worker is no longer active in this chat.");
      }
      await prompt.records.actOnHelper(workerId, action, text);
    },
    background: async (chatId, taskId, action) => {
      const records = this.#working(chatId)?.records;
      if (!records) throw new Error("This task is no longer connected.");
      return records.actOnTask(taskId, action);
    },
  };

  async takeImages(
    { chatId, turnId }: { chatId: string; turnId: string },
    paths: readonly string[],
    images: readonly ReadImage[],
  ): Promise<boolean> {
    const prompt = this.#active.get(chatId)?.prompt;
    if (!prompt?.isActive || prompt.input.turnId !== turnId) {
      throw new Error("This image read has no active owning turn.");
    }
    await prompt.modelInput.takeImages(paths, images);
    return true;
  }

  askSideQuestion(
    input: SideQuestionInput,
    signal: AbortSignal,
    onDelta: (text: string) => void,
    onThoughtDelta: (text: string) => void,
  ): Promise<SideAnswer> {
    const beside = new EngineRuntime(this.#options);
    return answerBeside(beside, this.#options.home, input, { signal, onDelta, onThoughtDelta });
  }

  /** With the chat its conversations go. */
  forget(chat: { id: string }): Promise<void> {
    return forgetHomes(this.#options.home, (id) => id === chat.id);
  }

  onEvent(listener: (event: RuntimeEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Ends the turns that a key pays for. */
  async stopInference(): Promise<void> {
    const paid = [...this.#active].filter(([, { isPaidByKey }]) => isPaidByKey);
    await Promise.all(paid.map(([chatId]) => this.cancel(chatId)));
  }

  /** Fails when a process that was started here may still run. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stopAll().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  async #stopAll(): Promise<void> {
    const turns = [...this.#active.values()];
    await Promise.all([...this.#active.keys()].map((chatId) => this.cancel(chatId)));
    const ends = await Promise.allSettled(turns.flatMap(({ session }) => session?.retire() ?? []));
    if (ends.some(({ status }) => status === "rejected")) {
      throw new Error("Some owned Zundra agent processes could not stop.");
    }
  }

  /** The chat's prompt, while something can still be done about it. */
  #working(chatId: string): EnginePrompt | undefined {
    const prompt = this.#active.get(chatId)?.prompt;
    return prompt?.isActive ? prompt : undefined;
  }

  /** Settles when the engine can have its prompt. */
  async #begin(given: RuntimeTurnInput, active: ActiveTurn): Promise<EnginePrompt> {
    const { signal } = active.start;
    const permissionRules = given.permissionRules ?? this.#options.getPermissionRules?.();
    const input = { ...given, ...(permissionRules && { permissionRules }) };
    let prompt: EnginePrompt | undefined;
    let session: EngineSession | undefined;
    const problems: string[] = [];
    const request = { input, options: this.#options, signal };
    try {
      const started = await startSession({
        ...request,
        onRequest: (asked) => answerRequest(prompt, asked),
        // Nothing may happen before the prompt.
        onHook: (event, hookSignal) => (prompt ? prompt.hooks.hear(event, hookSignal) : refused),
        onClose: () => prompt?.noteProgress(),
        onProblem: (sentence) => void problems.push(sentence),
      });
      session = active.session = started.session;
      prompt = new EnginePrompt({
        input,
        runtime: this.#options,
        session,
        contextCarried: started.isLost,
        tell: (happening) => this.#tell(given, happening),
      });
      for (const sentence of problems) this.#tellOnce(input, sentence);
      await prompt.prepare(started.isLost ? input.fullContext() : input.context, signal);
      await input.mayWrite;
      signal.throwIfAborted();
      prompt.beginInference();
      return prompt;
    } catch (error) {
      await session?.retire();
      throw error;
    }
  }

  /** Whatever happens, the turn ends once, and its process is gone. */
  async #finish(input: RuntimeTurnInput, prompt: EnginePrompt): Promise<void> {
    try {
      this.#tell(input, await prompt.run());
    } catch (error) {
      await prompt.session.retire().catch(() => undefined);
      this.#tell(input, { type: "completed", ...endAfter(error, false) });
    }
  }

  /** What a chat has to do without is the same in its next turns. */
  #tellOnce(input: RuntimeTurnInput, title: string): void {
    const key = `${input.chatId} ${title}`;
    if (this.#told.has(key)) return;
    this.#told.add(key);
    this.#tell(input, { type: "notice", notice: { severity: "warning", title, description: "" } });
  }

  #tell({ chatId, turnId }: RuntimeTurnInput, happening: TurnHappening): void {
    if (happening.type === "completed") this.#active.delete(chatId);
    const event: RuntimeEvent = { ...happening, chatId, turnId };
    for (const listener of this.#listeners) listener(event);
  }
}

/** What becomes part of a path or an argument is looked at once more. */
function checkInput(input: RuntimeTurnInput): void {
  const { sessionId, customAgent } = input;
  const ids = [input.chatId, input.turnId, ...(sessionId === undefined ? [] : [sessionId])];
  if (!ids.every(isPathId)) throw new Error("Invalid Zundra chat or session identifier.");
  if (!modelId.test(input.model) || !effort.test(input.effort)) {
    throw new Error("Invalid Zundra model or thinking level.");
  }
  if (customAgent !== undefined && !agentName.test(customAgent)) {
    throw new Error("Invalid custom agent name.");
  }
}

import { randomUUID } from "node:crypto";
import { cleanConversationTitle, titleMatchesRequest } from "@zundra/protocol/conversation-title";
import { defaultModelId } from "@zundra/protocol/models";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { BillingSource } from "@zundra/protocol/schemas";
import { UserError } from "@zundra/protocol/user-error";
import { textStart } from "@zundra/protocol/values";
import { isCancellation } from "@zundra/system/limits";
import type { ChatStore } from "../chats/chat-store.ts";
import { handoffContext } from "../chats/handoff-context.ts";
import type { TitleRequests } from "../chats/title-requests.ts";
import { isNativeAgent, isNativeCodex, isZundraChat } from "../contracts/chat-routing.ts";
import type { InferenceGate } from "../inference-gate.ts";
import { runningTurn, type Subscription } from "../subscription/subscription.ts";
import type { UsageRecorder } from "../usage/usage-recorder.ts";
import type { PayingOptions } from "../contracts/paying-options.ts";
import { GeminiSideAnswers } from "./gemini-side-answers.ts";
import {
  fallbackSideChatTitle,
  SideAnswerText,
  type SideMessage,
  sidePrompt,
} from "./side-prompt.ts";
import type { AgentRoom } from "./turn-neighbours.ts";

const longestQuestion = 16_000;
const mostAtOnce = 8;
const keptHistory = 12;
const longestTitle = 42;
const ownAgent = { agent: "zundra" } as const;

export type SideQuestionEvent =
  | { type: "title"; title: string }
  | { type: "meta"; billingSource: BillingSource; model: string }
  | { type: "delta" | "thought"; delta: string };

export interface SideQuestionOptions {
  signal?: AbortSignal;
  /** The thread's earlier messages. */
  history?: readonly SideMessage[] | undefined;
  sideQuestionId?: string | undefined;
  onEvent?: (event: SideQuestionEvent) => void;
}

export interface SideQuestionResult {
  text: string;
  thought?: string;
  billingSource: BillingSource;
  model: string;
  title?: string;
}

export interface SideQuestionsOptions {
  store: Pick<ChatStore, "open">;
  agents: AgentRoom;
  paying: PayingOptions;
  gate: InferenceGate;
  titles: TitleRequests;
  usage: Pick<UsageRecorder, "recordTurn">;
  subscription?: Subscription | undefined;
}

/** One question while it is answered. */
interface Asked {
  chat: ChatRecord;
  question: string;
  history: readonly SideMessage[];
  /** Who would answer the chat's next message, or answers the running one. */
  choice: Pick<ChatRecord, "agent" | "model" | "effort">;
  /** The Google account whose AI plan pays. */
  googleAccountId: string | undefined;
  controller: AbortController;
  emit: (event: SideQuestionEvent) => void;
  title?: string;
  /** A model has given it. */
  isTitled?: boolean;
  billingSource: BillingSource;
  usage?: unknown;
  done: Promise<unknown>;
}

/**
 * Answers questions beside a chat from what the chat shows. The chat never changes, and nothing of the answer is
 * kept but its entry in the ledger.
 */
export class SideQuestions {
  readonly #options: SideQuestionsOptions;
  readonly #gemini: GeminiSideAnswers;
  /** By chat and question. */
  readonly #running = new Map<string, Asked>();

  constructor(options: SideQuestionsOptions) {
    this.#options = options;
    this.#gemini = new GeminiSideAnswers(options.paying);
  }

  isRunning(chatId: string): boolean {
    return this.#of(chatId).length > 0;
  }

  async sideQuestion(
    chatId: string,
    question: string,
    { signal, history = [], sideQuestionId, onEvent }: SideQuestionOptions = {},
  ): Promise<SideQuestionResult> {
    signal?.throwIfAborted();
    const { store, gate, paying, subscription } = this.#options;
    gate.assertInferenceAvailable();
    const { generation } = gate;
    const chat = await store.open(chatId);
    const choice = choiceOf(chat);
    const googleAccountId = isNativeAgent(choice)
      ? undefined
      : await subscription?.accountBeside(chat, choice, Boolean(paying.getKey()));
    signal?.throwIfAborted();
    if (chat.remoteWorkspace) throw new Error("Side questions require a local chat.");
    if (question.trim() === "" || question.length > longestQuestion) {
      throw new Error("Enter a side question within 16,000 characters.");
    }
    const sideId = `side-${randomUUID()}`;
    const key = `${chatId}:${sideQuestionId ?? sideId}`;
    if (this.#running.has(key)) throw new Error("This side question is already running.");
    if (this.#of(chatId).length >= mostAtOnce) {
      throw new Error("Too many side chats are running simultaneously in this conversation.");
    }
    if (!isNativeAgent(choice) && !googleAccountId && !paying.getKey()) {
      throw new UserError("local.send.connect");
    }
    const billingSource = this.#billing(choice, googleAccountId);
    if (!isNativeAgent(choice)) checkPayer(chat, billingSource, googleAccountId !== undefined);
    const asked: Asked = {
      chat,
      question,
      history: history.slice(-keptHistory),
      choice,
      googleAccountId,
      controller: new AbortController(),
      emit: (event) => onEvent?.(event),
      billingSource,
      done: Promise.resolve(),
    };
    const cancel = () => asked.controller.abort();
    signal?.addEventListener("abort", cancel, { once: true });
    this.#running.set(key, asked);
    const answer = this.#answer(asked, sideId, generation);
    asked.done = answer.catch(() => undefined);
    try {
      return await answer;
    } finally {
      this.#running.delete(key);
      signal?.removeEventListener("abort", cancel);
    }
  }

  /** Without an id: all of the chat. Settles when they have ended. */
  async cancelSideQuestion(chatId: string, sideQuestionId?: string): Promise<void> {
    const one = this.#running.get(`${chatId}:${sideQuestionId}`);
    const meant = sideQuestionId === undefined ? this.#of(chatId) : one ? [one] : [];
    await cancelAll(meant);
  }

  stop(): Promise<void> {
    return cancelAll([...this.#running.values()]);
  }

  /** Ends those that a key of Google's pays for. */
  stopInference(): Promise<void> {
    return cancelAll([...this.#running.values()].filter(isPaidByKey));
  }

  /** Ends those that the user's AI plan with Google pays for. */
  stopSubscription(): Promise<void> {
    const all = [...this.#running.values()];
    return cancelAll(all.filter(({ googleAccountId }) => googleAccountId !== undefined));
  }

  #of(chatId: string): Asked[] {
    return [...this.#running.values()].filter(({ chat }) => chat.id === chatId);
  }

  #billing(choice: Asked["choice"], googleAccountId: string | undefined): BillingSource {
    if (isNativeCodex(choice)) return "codex-account";
    if (isNativeAgent(choice)) return "claude-account";
    if (googleAccountId !== undefined) return "google-subscription";
    return this.#options.paying.getApiBillingSource?.() ?? "google-api";
  }

  async #answer(asked: Asked, sideId: string, generation: number): Promise<SideQuestionResult> {
    const startedAt = new Date().toISOString();
    let status = "failed";
    try {
      const titled = asked.history.length === 0 ? this.#title(asked) : undefined;
      const result = await this.#ask(asked, generation);
      await titled;
      asked.controller.signal.throwIfAborted();
      status = "completed";
      return { ...result, ...(asked.title && { title: asked.title }) };
    } catch (error) {
      if (!asked.controller.signal.aborted && !isCancellation(error)) throw error;
      status = "interrupted";
      throw new Error("Side question cancelled.", { cause: error });
    } finally {
      await this.#record(asked, sideId, status, startedAt);
    }
  }

  async #ask(asked: Asked, generation: number): Promise<SideQuestionResult> {
    const { chat, question, history, choice, googleAccountId, controller, emit } = asked;
    const { gate, agents, paying } = this.#options;
    const { signal } = controller;
    const asksTitle = history.length === 0 && !paying.getKey();
    const { system, prompt } = sidePrompt(question, history, asksTitle);
    const context = handoffContext(chat);
    const full = context ? `${context}\n\n${prompt}` : prompt;
    const answer = new SideAnswerText(
      asksTitle,
      (delta) => emit({ type: "delta", delta }),
      (title) => this.#offerAside(asked, title),
    );
    let thought = "";
    const think = (delta: string) => {
      thought += delta;
      emit({ type: "thought", delta });
    };
    const finish = (model: string, whole?: string): SideQuestionResult => ({
      text: answer.end(whole),
      ...(thought && { thought }),
      billingSource: asked.billingSource,
      model,
    });

    if (!isNativeAgent(choice) && !(gate.isOpen && gate.generation === generation)) {
      throw new Error("The model connection changed. Ask the side question again.");
    }
    if (!isNativeAgent(choice) && googleAccountId === undefined) {
      const { model, ask } = this.#gemini.prepare(choice, question);
      emit({ type: "meta", billingSource: asked.billingSource, model });
      asked.usage = await ask({
        system,
        prompt: full,
        signal,
        onText: answer.add,
        onThought: think,
      });
      return finish(model);
    }

    // Only our own engine can use a Google account, whoever works on the chat.
    const runtime = agents.runtimeFor(googleAccountId === undefined ? choice : ownAgent);
    const { model = googleAccountId === undefined ? "" : defaultModelId, effort = "medium" } =
      choice;
    if (!runtime.askSideQuestion) throw new Error("Claude account runtime is unavailable.");
    if (googleAccountId === undefined) {
      const { nativeBilling } = await runtime.prepare(chat);
      if (nativeBilling) asked.billingSource = nativeBilling;
    }
    emit({ type: "meta", billingSource: asked.billingSource, model });
    const given = await runtime.askSideQuestion(
      {
        cwd: chat.cwd ?? "",
        scope: chat.scope,
        model,
        effort,
        prompt: full,
        nativeAccount: isNativeAgent(choice),
        googleAccountId,
      },
      signal,
      answer.add,
      think,
    );
    asked.usage = given.usage;
    thought ||= given.thought ?? "";
    const { title = "" } = given;
    // Some name the program's own instruction.
    const isMeant = history.length === 0 && !/side question|concisely/i.test(title);
    if (isMeant) this.#offerAside(asked, title);
    return finish(model, given.text);
  }

  /** At once a title of our own, then what a model makes of the question. */
  async #title(asked: Asked): Promise<void> {
    const { question, controller, emit } = asked;
    asked.title = fallbackSideChatTitle(question);
    emit({ type: "title", title: asked.title });
    const timeoutMs = { key: 8000, subscription: 10_000 };
    const limits = { length: 800, timeoutMs, signal: controller.signal };
    const { title } = await this.#options.titles.ask({ prompt: question, ...limits });
    asked.isTitled = this.#offer(asked, title ?? "");
  }

  /** A title that came with the answer. One that was asked for is better. */
  #offerAside(asked: Asked, title: string): void {
    if (!asked.isTitled) this.#offer(asked, title);
  }

  /** Whether it was taken. */
  #offer(asked: Asked, offered: string): boolean {
    if (asked.controller.signal.aborted) return false;
    const title = textStart(cleanConversationTitle(offered.trim()), longestTitle);
    if (!title || !titleMatchesRequest(title, asked.question)) return false;
    asked.title = title;
    asked.emit({ type: "title", title });
    return true;
  }

  async #record(asked: Asked, sourceId: string, status: string, startedAt: string): Promise<void> {
    const { chat, choice, billingSource, usage } = asked;
    const isNative = isNativeAgent(choice);
    const isCodex = isNativeCodex(choice);
    try {
      await this.#options.usage.recordTurn({
        sourceId,
        origin: "workspace",
        agent: chat.agent ?? "zundra",
        provider: isCodex ? "openai" : isNative ? "anthropic" : "google",
        billing: billingSource,
        sessionId: chat.id,
        kind: "request",
        occurredAt: new Date().toISOString(),
        startedAt,
        status,
        model: choice.model,
        transport: isCodex ? "app-server" : isNative ? "cli" : "acp",
        surface: "side-question",
        usage,
        tokenScope: "request",
      });
    } catch {
      // The answer counts, not its entry.
    }
  }
}

const isPaidByKey = ({ choice, googleAccountId }: Asked) =>
  !isNativeAgent(choice) && googleAccountId === undefined;

async function cancelAll(asked: readonly Asked[]): Promise<void> {
  for (const { controller } of asked) controller.abort();
  await Promise.all(asked.map(({ done }) => done));
}

/** While the chat works, both are paid from one source. Only for other agents' chats the plan may stand in for a key. */
function checkPayer(chat: ChatRecord, billing: BillingSource, isOnSubscription: boolean): void {
  const payer = runningTurn(chat)?.billingSource;
  if (!payer || payer === billing || (isOnSubscription && !isZundraChat(chat, true))) return;
  throw new Error("The active turn uses a different model source.");
}

/** While the chat works, the answer comes from whoever works on it. */
function choiceOf(chat: ChatRecord): Asked["choice"] {
  const turn = runningTurn(chat);
  const { agent } = chat;
  return { agent, model: turn?.model ?? chat.model, effort: turn?.effort ?? chat.effort };
}

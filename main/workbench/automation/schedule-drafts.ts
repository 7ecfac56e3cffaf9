import { randomUUID } from "node:crypto";
import { defaultModelId } from "@zundra/protocol/models";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { SchedulePromptInfo, SchedulePromptRequest } from "@zundra/protocol/records/schedules";
import { trimmedText } from "@zundra/protocol/values";
import { settlesWithin, withLimits } from "@zundra/system/limits";
import { sha256 } from "@zundra/system/sha256";
import type { ChatStore } from "../chats/chat-store.ts";
import { checkAgent } from "../chats/selection-rules.ts";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import { NoAccountError } from "../contracts/runtime-contract.ts";
import type { UsageRecorder } from "../usage/usage-recorder.ts";
import { type AskedModel, ScheduleModels, type ScheduleModelsOptions } from "./schedule-models.ts";
import {
  canDraftSchedulePrompt,
  readSchedulePrompt,
  SCHEDULE_PROMPT_INSTRUCTION,
  SCHEDULE_PROMPT_SCHEMA,
  schedulePromptContext,
} from "./schedule-prompts.ts";

/** Who waits for a prompt wants it within this time, or does without. */
const draftMs = 45_000;
/** An agent that needs longer to end is ended with all others. */
const endingMs = 5000;
const keptPreviews = 64;

/** The prompt of a schedule's runs, and who wrote it. */
export interface DraftedPrompt {
  prompt: string;
  info: SchedulePromptInfo;
}

/** What a model is to make of the user's words. */
export interface ScheduleQuestion<Value> {
  system: string;
  schema: Readonly<Record<string, unknown>>;
  payload: Readonly<Record<string, unknown>>;
  /** Nothing for an answer that can't be used. `reference`: all that the model was told. */
  read: (answer: string, reference: string) => Value | undefined;
}

export interface ScheduleDraftsOptions extends ScheduleModelsOptions {
  store: Pick<ChatStore, "open">;
  usage: Pick<UsageRecorder, "recordTurn">;
  /** Somebody is signed in, and the program isn't ending. */
  isOpen: () => boolean;
  emit: (event: WorkbenchEvent) => void;
}

interface Job {
  chatId: string | undefined;
  taskId: string | undefined;
  /** Google is asked, so a changed key ends it. */
  isGoogle: boolean;
  /** Who writes it, once somebody was asked. */
  asked?: AskedModel;
  controller: AbortController;
  /** Settles when nothing of it is left. */
  over: Promise<unknown>;
}

interface Preview {
  chatId: string | undefined;
  agent: string;
  model: string;
  info: SchedulePromptInfo;
  /** Of the words, whether they recur, and the prompt. */
  digest: string;
}

/**
 * Has a model write the prompt of a schedule from what the user typed. Where none can, or its answer loses
 * something, the user's own words are the prompt.
 */
export class ScheduleDrafts {
  readonly #options: ScheduleDraftsOptions;
  readonly #models: ScheduleModels;
  readonly #jobs = new Set<Job>();
  readonly #previews = new Map<string, Preview>();

  constructor(options: ScheduleDraftsOptions) {
    this.#options = options;
    this.#models = new ScheduleModels(options);
  }

  /** Fails only when it was cancelled, or the chat can't have schedules. */
  async draft(
    chatId: string | undefined,
    input: SchedulePromptRequest,
    taskId?: string,
  ): Promise<DraftedPrompt> {
    const request = trimmedText(input.instruction);
    if (!request) throw new Error("Enter what the scheduled task should do.");
    const { value, info } = await this.ask(chatId, input, taskId, {
      system: SCHEDULE_PROMPT_INSTRUCTION,
      schema: SCHEDULE_PROMPT_SCHEMA,
      payload: { request, run: input.recurring ? "recurring" : "once" },
      read: (answer, reference) => readSchedulePrompt(answer, request, reference),
    });
    return { prompt: value ?? request, info };
  }

  /** For the user to look at. Saved unchanged, it stays known as the model's. */
  async preview(
    chatId: string | undefined,
    input: SchedulePromptRequest,
  ): Promise<DraftedPrompt & { draftId: string }> {
    const chat = chatId === undefined ? undefined : await this.#options.store.open(chatId);
    const drafted = await this.draft(chatId, input);
    const draftId = randomUUID();
    const { instruction, recurring = false } = input;
    const digest = digestOf(instruction, recurring, drafted.prompt);
    this.#previews.set(draftId, { chatId, ...choiceFor(chat, input), info: drafted.info, digest });
    const [oldest] = this.#previews.keys();
    if (this.#previews.size > keptPreviews && oldest) this.#previews.delete(oldest);
    return { ...drafted, draftId };
  }

  /** What the user saves as the prompt, with who has written it. */
  reviewed(
    chat: ChatRecord,
    { instruction, recurring = false }: SchedulePromptRequest,
    value: unknown,
    draftId: string | undefined,
  ): DraftedPrompt {
    const prompt = trimmedText(value);
    if (!prompt) throw new Error("Enter an execution prompt before saving.");
    const preview = this.#previews.get(draftId ?? "");
    const { agent, model } = choiceFor(chat, {});
    const isOwn = preview?.chatId === chat.id || (!preview?.chatId && chat.turns.length === 0);
    const isUnchanged =
      preview?.agent === agent &&
      preview.model === model &&
      preview.digest === digestOf(instruction, recurring, prompt);
    const info = isOwn && isUnchanged ? preview.info : ({ source: "reviewed" } as const);
    return { prompt, info };
  }

  /** One question to a model about a schedule of the chat, or of a chat that is still to come. */
  async ask<Value>(
    chatId: string | undefined,
    input: SchedulePromptRequest,
    taskId: string | undefined,
    question: ScheduleQuestion<Value>,
  ): Promise<{ value?: Value; info: SchedulePromptInfo }> {
    const { store, isOpen } = this.#options;
    const chat = chatId === undefined ? undefined : await store.open(chatId);
    if (!isOpen()) throw new Error("Schedule preparation is unavailable.");
    if (chat?.remoteWorkspace) throw new Error("Scheduled tasks require a local chat.");
    if (!canDraftSchedulePrompt(input.instruction)) {
      return { info: { source: "original", reason: "verbatim" } };
    }
    const choice = choiceFor(chat, input);
    const controller = new AbortController();
    const isGoogle = !isNativeAgent(choice);
    const job: Job = { chatId, taskId, isGoogle, controller, over: Promise.resolve() };
    const visibleConversation = schedulePromptContext(chat?.turns ?? []);
    const data = JSON.stringify({ ...question.payload, visibleConversation });
    const answer = this.#answer(job, choice, question, data);
    this.#jobs.add(job);
    try {
      return await answer;
    } finally {
      job.over.finally(() => this.#jobs.delete(job)).catch(() => {});
    }
  }

  /** Whether something is being written for the chat. */
  isAtWork(chatId: string): boolean {
    return [...this.#jobs].some((job) => job.chatId === chatId);
  }

  /** Gives up what is written for a deleted task or chat. */
  forget({ chatId, taskId }: { chatId?: string; taskId?: string }): void {
    for (const job of this.#jobs) {
      const isMeant = taskId === undefined ? job.chatId === chatId : job.taskId === taskId;
      if (isMeant) job.controller.abort();
    }
  }

  async stop({ isGoogle = false } = {}): Promise<void> {
    if (!isGoogle) this.#previews.clear();
    await this.#end((job) => job.isGoogle || !isGoogle);
  }

  /** Ends what the user's AI plan with Google pays for, or may still come to. */
  stopSubscription(): Promise<void> {
    return this.#end(({ isGoogle, asked }) => {
      const { billing = "google-subscription" } = asked ?? {};
      return isGoogle && billing === "google-subscription";
    });
  }

  async #end(isMeant: (job: Job) => boolean): Promise<void> {
    const jobs = [...this.#jobs].filter(isMeant);
    for (const { controller } of jobs) controller.abort();
    await settlesWithin(Promise.allSettled(jobs.map(({ over }) => over)), endingMs);
  }

  async #answer<Value>(
    job: Job,
    choice: Choice,
    { system, schema, read }: ScheduleQuestion<Value>,
    data: string,
  ): Promise<{ value?: Value; info: SchedulePromptInfo }> {
    const { signal } = job.controller;
    const startedAt = new Date().toISOString();
    const asked = this.#models.begin(choice, { system, schema, data });
    job.asked = asked;
    let status = "failed";
    try {
      const answer = await withLimits({ signal, timeoutMs: draftMs }, (limited) => {
        const work = asked.answer(limited);
        job.over = work.catch(() => {});
        return work;
      });
      const value = read(answer, data);
      if (value === undefined) return { info: { source: "original", reason: "invalid-output" } };
      status = "completed";
      const { model, billing } = asked;
      return { value, info: { source: "model", model, ...(billing && { billing }) } };
    } catch (error) {
      if (!signal.aborted) return { info: { source: "original", reason: reasonOf(error) } };
      status = "interrupted";
      throw new Error("Schedule preparation was cancelled.", { cause: error });
    } finally {
      if (asked.billing) this.#record(job, choice, asked, { status, startedAt });
    }
  }

  #record(
    { chatId, isGoogle }: Job,
    choice: Choice,
    { billing, model, usage }: ReturnType<ScheduleModels["begin"]>,
    progress: { status: string; startedAt: string },
  ): void {
    const id = randomUUID();
    const { usage: recorder, emit } = this.#options;
    const provider = isGoogle ? "google" : choice.agent === "codex" ? "openai" : "anthropic";
    const recorded = recorder.recordTurn({
      sourceId: `schedule-prompt:${id}`,
      sessionId: chatId ?? `draft-${id}`,
      kind: "request",
      surface: "schedule-prompt",
      origin: "workspace",
      agent: isGoogle ? "zundra" : choice.agent,
      provider,
      billing,
      model,
      usage,
      tokenScope: "request",
      occurredAt: new Date().toISOString(),
      ...progress,
    });
    recorded.then(
      () => emit({ type: "usage-updated" }),
      () => emit({ type: "usage-problem" }),
    );
  }
}

type Choice = ReturnType<typeof choiceFor>;

/** Who would work on the chat. */
function choiceFor(chat: ChatRecord | undefined, input: Partial<SchedulePromptRequest>) {
  const agent = chat ? (chat.agent ?? "zundra") : checkAgent(input.agent ?? "zundra");
  const model = (chat ? chat.model : input.model) || defaultModelId;
  return { agent, model };
}

function digestOf(instruction: string, recurring: boolean, prompt: string): string {
  return sha256(JSON.stringify([instruction.trim(), recurring, prompt.trim()]));
}

function reasonOf(error: unknown): SchedulePromptInfo["reason"] {
  if (error instanceof NoAccountError) return "no-source";
  const { status, httpStatus } = (error ?? {}) as { status?: unknown; httpStatus?: unknown };
  return status === 402 || httpStatus === 402 ? "payment-required" : "unavailable";
}

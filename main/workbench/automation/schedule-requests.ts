import {
  hasScheduleTiming,
  normalizeScheduleArgs,
} from "@zundra/gateway/schedule-input/schedule-args";
import { parseScheduleText } from "@zundra/gateway/schedule-input";
import {
  buildStructuredScheduleSpec,
  type ScheduleSpec,
} from "@zundra/gateway/schedule-input/structured-input";
import { errorMarker } from "@zundra/protocol/error-markers";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type {
  ScheduledTask,
  SchedulePromptRequest,
  StructuredScheduleInput,
} from "@zundra/protocol/records/schedules";
import { trimmedText } from "@zundra/protocol/values";
import type { Clock } from "@zundra/system/clock";
import { sha256 } from "@zundra/system/sha256";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { ChatStore } from "../chats/chat-store.ts";
import { chatSelection, type StagedSelections } from "../chats/staged-selections.ts";
import type { DraftedPrompt, ScheduleDrafts } from "./schedule-drafts.ts";
import { titleText, triggerOf } from "./schedule-edits.ts";
import type { ScheduleManager } from "./schedule-manager.ts";
import { withoutSecrets } from "./schedule-prompts.ts";
import { sentenceQuestion } from "./sentence-reader.ts";

const parseProblem = errorMarker("schedule-parse");

/** What the runs of a schedule work with. */
export type ScheduleBinding = Pick<ScheduledTask, "agent" | "model" | "effort" | "permission">;

export interface WantedSchedule {
  spec: ScheduleSpec;
  /** Without it: as the user has set the chat. */
  binding?: ScheduleBinding;
  /** The user's own words. */
  request: string;
  /** The words aren't the user's, so they aren't kept as theirs. */
  isRequestUnknown?: boolean;
  title?: string | undefined;
  /** Names the submission: the same one makes one task, however often it comes. */
  key?: string | undefined;
  /** Without it, a model writes the prompt while the task waits. */
  ready?: DraftedPrompt | undefined;
}

export interface ScheduleRequestsOptions {
  schedules: ScheduleManager;
  drafts: ScheduleDrafts;
  store: Pick<ChatStore, "open">;
  selections: Pick<StagedSelections, "get">;
  reports: Pick<ChatReports, "change">;
  clock: Clock;
  onProblem: (error: unknown) => void;
}

/** Makes and changes schedules as users ask for them: in a form, or in a sentence. */
export class ScheduleRequests {
  readonly #options: ScheduleRequestsOptions;
  /** Tasks whose prompts are being written. */
  readonly #preparing = new Set<Promise<void>>();
  /** Sentences that a model reads, by chat, words and who would do them. */
  readonly #reading = new Map<string, Promise<ScheduledTask>>();

  constructor(options: ScheduleRequestsOptions) {
    this.#options = options;
  }

  async submitForm(chatId: string, input: StructuredScheduleInput): Promise<ScheduledTask> {
    const spec = buildStructuredScheduleSpec(input, this.#now);
    const { executionPrompt, draftId, title, submissionId: key } = input;
    const chat = await this.#options.store.open(chatId);
    return this.store(chatId, {
      spec,
      request: trimmedText(input.userRequest) || spec.prompt,
      title,
      key,
      ...(executionPrompt !== undefined && {
        ready: this.#options.drafts.reviewed(chat, draftOf(spec), executionPrompt, draftId),
      }),
    });
  }

  /** Reads a sentence such as "in 15m check tests", or has a model read it. */
  async submitText(chatId: string, raw: string, key?: string | null): Promise<ScheduledTask> {
    const { schedules, store } = this.#options;
    const request = raw.trim();
    const submission = checkedKey(key ?? undefined);
    const chat = await store.open(chatId);
    const known = submission && this.#submitted(chatId, submission);
    if (known) return schedules.acceptDuplicate(known, submission);
    const spec = this.#readPlainly(request);
    if (spec && !spec.prompt) {
      throw new Error(`${parseProblem} Enter what the task should do at that time.`);
    }
    if (spec) return this.store(chatId, { spec, request: spec.prompt, key: submission });

    const binding = this.#binding(chat);
    const reading = sha256(JSON.stringify([chatId, request, binding]));
    const running = this.#reading.get(reading);
    if (running) return schedules.acceptDuplicate(await running, submission);
    const task = this.#readSentence(chatId, request, binding, submission);
    this.#reading.set(reading, task);
    try {
      return await task;
    } finally {
      this.#reading.delete(reading);
    }
  }

  /** Changes a task as a form says. Other words get another prompt. */
  async updateForm(id: string, input: StructuredScheduleInput): Promise<ScheduledTask> {
    const { schedules, drafts, store } = this.#options;
    const before = this.#needed(id);
    const { prompt, ...patch } = normalizeScheduleArgs({ ...input });
    const known = before.userRequest ?? before.prompt;
    const instruction = prompt ?? known;
    const request = trimmedText(input.userRequest) || instruction.trim();
    const isOther = prompt !== undefined && request !== known.trim();
    const { executionPrompt, draftId } = input;
    if (executionPrompt === undefined && !isOther) return schedules.update(id, patch);

    const recurring = !["once", undefined].includes(patch.kind ?? before.kind);
    const words = { instruction, recurring };
    const drafted =
      executionPrompt === undefined
        ? await drafts.draft(before.chatId, words, id)
        : drafts.reviewed(await store.open(before.chatId), words, executionPrompt, draftId);
    if (hasChanged(before, schedules.get(id), patch)) {
      throw new Error(
        "The task changed while its prompt was being prepared. Reopen it before saving.",
      );
    }
    if (!schedules.isOpen) throw new Error("Schedule preparation was cancelled.");
    const { prompt: written, info } = drafted;
    return schedules.update(id, {
      ...patch,
      prompt: written,
      userRequest: request,
      promptInfo: info,
    });
  }

  delete(id: string): boolean {
    const isDeleted = this.#options.schedules.delete(id);
    if (isDeleted) this.#options.drafts.forget({ taskId: id });
    return isDeleted;
  }

  /** Gives the task that the same request has made before, or else makes one. */
  async store(chatId: string, wanted: WantedSchedule): Promise<ScheduledTask> {
    const { schedules, store } = this.#options;
    const chat = await store.open(chatId);
    // From here on nothing waits: two requests at once can't miss each other.
    if (!schedules.isOpen) throw new Error("Scheduled tasks are unavailable.");
    if (chat.remoteWorkspace) throw new Error("Scheduled tasks require a local chat.");
    const { spec, request, isRequestUnknown, ready } = wanted;
    const key = checkedKey(wanted.key);
    const binding = wanted.binding ?? this.#binding(chat);
    const title = titleText(trimmedText(wanted.title) || spec.prompt);
    const fingerprint = fingerprintOf({ ...wanted, title, binding });
    const twin =
      (key && this.#submitted(chatId, key)) ||
      schedules
        .list(chatId)
        .filter((task) => task.enabled && isBoundTo(task, binding) && task.kind === spec.kind)
        .filter((task) => task.preparingPrompt || !isDelay(spec))
        .find(
          (task) =>
            task.requestFingerprint === fingerprint || isSameTask(task, { ...wanted, title }),
        );
    if (twin) return schedules.acceptDuplicate(twin, key);

    const task = schedules.create({
      ...triggerOf(spec),
      ...binding,
      chatId,
      cwd: chat.cwd ?? "",
      title,
      prompt: ready?.prompt ?? spec.prompt,
      ...(!isRequestUnknown && { userRequest: request }),
      ...(ready ? { promptInfo: ready.info } : { preparingPrompt: true }),
      submissionKey: key,
      requestFingerprint: fingerprint,
    });
    this.#nameChat(chat, task);
    if (!ready) this.#prepare(task, draftOf(spec));
    return task;
  }

  /** Settles when no task waits for its prompt any more. */
  async stop(): Promise<void> {
    await this.#options.drafts.stop();
    await Promise.allSettled([...this.#preparing, ...this.#reading.values()]);
  }

  #readPlainly(request: string): ScheduleSpec | undefined {
    try {
      return parseScheduleText(request, this.#now);
    } catch {
      // Its time lies beyond what a date can hold.
      return undefined;
    }
  }

  get #now(): number {
    return this.#options.clock.now();
  }

  #binding(chat: ChatRecord): ScheduleBinding {
    return bindingOf(this.#options.selections.get(chat) ?? chatSelection(chat));
  }

  #needed(id: string): ScheduledTask {
    const task = this.#options.schedules.get(id);
    if (!task) throw new Error("Scheduled task not found.");
    return task;
  }

  #submitted(chatId: string, key: string): ScheduledTask | undefined {
    const { schedules } = this.#options;
    const made = schedules.submission(chatId, key);
    return made ?? schedules.list(chatId).find(({ submissionKey }) => submissionKey === key);
  }

  async #readSentence(
    chatId: string,
    request: string,
    binding: ScheduleBinding,
    key: string | undefined,
  ): Promise<ScheduledTask> {
    const question = sentenceQuestion(request, () => this.#now);
    const words = { instruction: request };
    const read = question && (await this.#options.drafts.ask(chatId, words, undefined, question));
    if (!read?.value) {
      throw new Error(
        `${parseProblem} Enter a time and a task, or choose a time in Scheduled tasks.`,
      );
    }
    const { value, info } = read;
    const ready = { prompt: value.spec.prompt, info };
    return this.store(chatId, { ...value, binding, request, key, ready });
  }

  /** An empty chat that only a schedule keeps gets its name, which agents in other chats may read. */
  #nameChat(chat: ChatRecord, { title }: ScheduledTask): void {
    if (chat.turns.length > 0 || chat.title !== "New chat") return;
    chat.title = withoutSecrets(title);
    this.#options.reports.change(chat, { immediate: true, touch: false });
  }

  #prepare(task: ScheduledTask, words: SchedulePromptRequest): void {
    const preparing: Promise<void> = this.#writePrompt(task, words)
      .catch(this.#options.onProblem)
      .finally(() => this.#preparing.delete(preparing));
    this.#preparing.add(preparing);
  }

  async #writePrompt({ id, chatId }: ScheduledTask, words: SchedulePromptRequest): Promise<void> {
    const { schedules, drafts } = this.#options;
    try {
      const { prompt, info } = await drafts.draft(chatId, words, id);
      if (!schedules.isOpen) throw new Error("Schedule preparation was cancelled.");
      schedules.finishPreparation(id, prompt, info);
    } catch {
      schedules.interruptPreparation(id);
      return;
    }
    // Its time may have come meanwhile.
    await schedules.tick();
  }
}

export function bindingOf(choice: Partial<ScheduleBinding>): ScheduleBinding {
  const { agent = "zundra", model = "", effort = "medium", permission = "ask" } = choice;
  return { agent, model, effort, permission };
}

function draftOf({ prompt, kind }: ScheduleSpec): SchedulePromptRequest {
  return { instruction: prompt, recurring: kind !== "once" };
}

function checkedKey(key: string | undefined): string | undefined {
  if (key === undefined || /^[\w.:-]{1,150}$/.test(key)) return key;
  throw new Error("Invalid schedule submission identity.");
}

const isDelay = (spec: ScheduleSpec) => spec.kind === "once" && spec.delayMs !== undefined;

function isBoundTo(task: ScheduledTask, binding: ScheduleBinding): boolean {
  const { agent, model, effort, permission } = binding;
  const isSameAgent = task.agent === agent && task.model === model;
  return isSameAgent && task.effort === effort && task.permission === permission;
}

type Trigger = Pick<ScheduledTask, "kind" | "cronExpression" | "intervalMs" | "runAt">;

function ruleOf({ kind, cronExpression, intervalMs, runAt }: Trigger): unknown {
  if (kind === "cron") return cronExpression?.trim().replace(/\s+/g, " ");
  return kind === "interval" ? intervalMs : ["at", runAt];
}

function isSameTask(task: ScheduledTask, { spec, request, title, ready }: WantedSchedule): boolean {
  const isSameRule = JSON.stringify(ruleOf(task)) === JSON.stringify(ruleOf(triggerOf(spec)));
  const isSameRequest = task.title === title && (task.userRequest ?? task.prompt) === request;
  return (
    isSameRule && !isDelay(spec) && isSameRequest && (ready?.prompt ?? task.prompt) === task.prompt
  );
}

function fingerprintOf({
  spec,
  request,
  title,
  binding,
  ready,
}: WantedSchedule & { binding: ScheduleBinding }): string {
  const rule =
    spec.kind === "once" && spec.delayMs !== undefined
      ? ["after", spec.delayMs]
      : ruleOf(triggerOf(spec));
  const { agent, model, effort, permission } = binding;
  const reviewed = ready?.info.source === "reviewed" ? ready.prompt : null;
  const parts = [request, title, spec.kind, rule, agent, model, effort, permission, reviewed];
  return sha256(JSON.stringify(parts));
}

/** Whether somebody else has changed what an edit was made from. */
function hasChanged(
  before: ScheduledTask,
  now: ScheduledTask | undefined,
  patch: StructuredScheduleInput,
): boolean {
  if (now?.prompt !== before.prompt || now.userRequest !== before.userRequest) return true;
  if (patch.title !== undefined && now.title !== before.title) return true;
  const isRetimed = JSON.stringify(ruleOf(now)) !== JSON.stringify(ruleOf(before));
  return hasScheduleTiming(patch) && (isRetimed || now.kind !== before.kind);
}

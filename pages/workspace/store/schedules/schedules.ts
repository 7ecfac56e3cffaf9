import type { Translate } from "@zundra/localization/strings";
import { itemsForChat, scheduleRunTurn } from "@zundra/protocol/chat-list";
import { errorMarker } from "@zundra/protocol/error-markers";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import type { ScheduledTask, StructuredScheduleInput } from "@zundra/protocol/records/schedules";
import { joined, scheduleErrorText, scheduleSummary } from "../../facts/schedules/schedule-rows.ts";
import type { Canvas } from "../canvas/canvas.ts";
import type { Chats } from "../chats/chats.ts";
import type { ComposerWork } from "../composer-work.ts";
import type { ComposerCapture } from "../composer/composer-session.ts";
import type { Composer } from "../composer/composer.ts";
import { keepUnchanged } from "../keep-unchanged.ts";
import type { Notices } from "../notices.ts";
import { documentLanguage } from "../page/language-preference.ts";
import type { WorkspaceApi } from "../workspace-api.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import { scheduleCanvasItem, scheduleTabsRule } from "./schedule-tabs.ts";
import { SubmissionIds } from "./submission-ids.ts";

export interface SchedulesOptions {
  api: WorkspaceApi | undefined;
  state: WorkspaceState;
  translate: Translate;
  notices: Pick<Notices, "setNotice" | "notifyError">;
  composer: Composer;
  work: ComposerWork;
  chats: Pick<Chats, "ensureChat" | "revealTurn">;
  canvas: Pick<Canvas, "openCanvas" | "closeCanvas">;
}

type SchedulesApi = NonNullable<WorkspaceApi["schedules"]>;
type Event<Type> = Extract<WorkbenchEvent, { type: Type }>;

/** "unread": neither we nor a model found a time and something to do in the words. */
export type ReadingOutcome = "made" | "unread" | "failed";

/** Work that begins by itself, as the page knows it. None of its operations rejects but the preview. */
export class Schedules {
  readonly #options: SchedulesOptions;
  readonly #submissions = new SubmissionIds();
  /** Counts what has changed the list, so that one that was read before doesn't bring anything back. */
  #revision = 0;
  /** What agents have planned, by chat, until the user sees it. */
  readonly #planned = new Map<string, string>();

  constructor(options: SchedulesOptions) {
    this.#options = options;
    options.state.addRule(scheduleTabsRule);
    options.state.addRule({
      settle: (next, before) =>
        next.selected !== before.selected && next.scheduleFocusId === before.scheduleFocusId
          ? { scheduleFocusId: undefined }
          : undefined,
      act: (now, before) => {
        if (now.selected !== before.selected) queueMicrotask(() => this.#revealPlanned());
      },
    });
  }

  readonly refreshScheduleList = async (): Promise<void> => {
    const list = this.#options.api?.schedules?.list;
    if (!list) return;
    const isSameAccount = this.#options.state.noteAccount();
    const revision = this.#revision;
    const tasks = await list();
    if (isSameAccount() && revision === this.#revision) this.#show(tasks);
  };

  readonly schedulesUpdated = ({ tasks }: Event<"schedules-updated">): void => {
    this.#revision += 1;
    this.#show(tasks);
  };

  readonly scheduleCreated = ({ chatId, taskId }: Event<"schedule-created">): void => {
    this.#planned.set(chatId, taskId);
    this.#revealPlanned();
  };

  readonly scheduleProblem = ({ message }: Event<"schedule-problem">): void => {
    const { translate, notices } = this.#options;
    notices.setNotice(message || translate("schedule.storageError"), true);
  };

  /** For the composer, which keeps its text until the task is there. */
  readonly createScheduleFromText = async (text: string): Promise<boolean> => {
    const { composer, work } = this.#options;
    if (work.isBusy(composer.session)) return false;
    const capture = composer.capture();
    const endWork = work.begin(capture.session);
    try {
      const outcome = await this.readSchedule(text);
      // Files can't wait for a run: they stay for the next message.
      if (outcome === "made") composer.complete({ ...capture, attachments: [] });
      else if (outcome === "unread" && composer.isCurrent(capture)) this.#openForm(text.trim());
      return outcome === "made";
    } finally {
      endWork();
    }
  };

  /** Makes a task of a sentence such as "in 15m check tests", which a model reads if it must. */
  readonly readSchedule = async (text: string): Promise<ReadingOutcome> => {
    const words = text.trim();
    if (!words) return "failed";
    return this.#submit("text", words, async (api, chatId, id) => {
      if (api.createText) return api.createText(chatId, words, id);
      throw new Error(this.#options.translate("common.previewOnly"));
    });
  };

  readonly createStructuredSchedule = async (input: StructuredScheduleInput): Promise<boolean> => {
    const prompt = input.prompt?.trim();
    if (!prompt) return false;
    const words = this.#options.state.getSnapshot().canvasItem?.content;
    const outcome = await this.#submit("form", input, async (api, chatId, submissionId) => {
      if (api.create) return api.create(chatId, { ...input, prompt, submissionId });
      throw new Error(this.#options.translate("common.previewOnly"));
    });
    if (outcome === "made") this.#emptyComposer(words);
    return outcome === "made";
  };

  /** Rejects, also when the user has gone to another chat meanwhile. */
  readonly previewSchedulePrompt = async (instruction: string, recurring: boolean) => {
    const { api, state, translate, composer } = this.#options;
    const prepare = api?.schedules?.preparePrompt;
    if (!prepare) throw new Error(translate("common.previewOnly"));
    const capture = composer.capture();
    const { agent, config } = capture;
    const { model } = config;
    const { selected } = state.getSnapshot();
    const wanted = { instruction, recurring, agent, ...(model && { model }) };
    const preview = await prepare(selected, wanted);
    if (composer.isCurrent(capture)) return preview;
    throw new Error(translate("schedule.draftChanged"));
  };

  readonly updateSchedule = async (
    id: string,
    input: StructuredScheduleInput,
  ): Promise<boolean> => {
    const { translate, notices } = this.#options;
    const task = await this.#ask((api) => api.update?.(id, input));
    if (!task) return false;
    notices.setNotice(translate("schedule.updated"));
    return true;
  };

  readonly runScheduleNow = async (id: string): Promise<void> => {
    const { translate, notices } = this.#options;
    const task = await this.#ask((api) => api.runNow?.(id));
    if (!task) return;
    const isQueued = task.lastStatus === "queued";
    const text = translate(isQueued ? "schedule.queuedNotice" : "schedule.startedNotice");
    notices.setNotice(scheduleErrorText(task, translate) ?? text, task.lastStatus === "failed");
  };

  readonly toggleSchedule = async (id: string, enabled: boolean): Promise<void> => {
    const { translate, notices } = this.#options;
    const change = (task: ScheduledTask) => (task.id === id ? { ...task, enabled } : task);
    const task = await this.#askAhead(
      (tasks) => tasks.map(change),
      (api) => api.setEnabled?.(id, enabled),
    );
    if (!task) return;
    notices.setNotice(translate(enabled ? "schedule.resumedNotice" : "schedule.pausedNotice"));
  };

  readonly deleteSchedule = async (id: string): Promise<void> => {
    const { translate, notices } = this.#options;
    const isDeleted = await this.#askAhead(
      (tasks) => tasks.filter((task) => task.id !== id),
      (api) => api.delete?.(id),
    );
    if (isDeleted) notices.setNotice(translate("schedule.deletedNotice"));
  };

  readonly openScheduleSidebar = (chatId?: string, taskId?: string): void => {
    const { state, canvas } = this.#options;
    const { selected, schedules } = state.getSnapshot();
    const isShown = selected !== null && (chatId ?? selected) === selected;
    if (!isShown || itemsForChat(schedules, selected).length === 0) return;
    state.commit({ scheduleFocusId: taskId });
    canvas.openCanvas(scheduleCanvasItem(selected));
    void this.#readTasksOf(selected);
  };

  readonly toggleScheduleSidebar = (): void => {
    const { state, canvas } = this.#options;
    const { canvasOpen, canvasItem } = state.getSnapshot();
    if (canvasOpen && canvasItem?.kind === "schedule") canvas.closeCanvas();
    else this.openScheduleSidebar();
  };

  /** Shows what a run has done, in the chat. */
  readonly openScheduleResult = (taskId: string, runId: string): void => {
    const { state, translate, notices, chats, canvas } = this.#options;
    const { chat, schedules, canvasOpen, canvasItem } = state.getSnapshot();
    const task = schedules.find(({ id, chatId }) => id === taskId && chatId === chat?.id);
    const run = task?.runs?.find(({ id }) => id === runId);
    if (!chat || !run) return;
    const turn = scheduleRunTurn(chat.turns, taskId, run);
    if (!turn) {
      notices.setNotice(translate("schedule.resultUnavailable"));
      return;
    }
    if (canvasOpen && canvasItem?.kind === "schedule") canvas.closeCanvas();
    const hasFailed = run.status === "failed" || run.status === "interrupted";
    const kind = hasFailed ? "failed" : run.status === "completed" ? "completed" : undefined;
    const answer =
      kind === "completed" &&
      turn.items.find(({ type, phase }) => type === "agentMessage" && phase !== "commentary");
    chats.revealTurn({
      chatId: chat.id,
      turnId: turn.id,
      ...(kind && { kind }),
      ...(answer && { itemId: answer.id }),
      focus: true,
    });
  };

  forgetAccount(): void {
    this.#revision += 1;
    this.#planned.clear();
  }

  /** The user looks at them now: what no event has told must not stay hidden. */
  async #readTasksOf(chatId: string): Promise<void> {
    const { api, state, notices } = this.#options;
    const isSameAccount = state.noteAccount();
    const isShown = () => isSameAccount() && state.getSnapshot().selected === chatId;
    const revision = this.#revision;
    try {
      const tasks = await api?.schedules?.list?.(chatId);
      if (!tasks || !isShown() || revision !== this.#revision) return;
      const others = state.getSnapshot().schedules.filter((task) => task.chatId !== chatId);
      this.#show([...others, ...tasks]);
    } catch (error) {
      if (isShown()) notices.notifyError(error);
    }
  }

  #show(tasks: readonly ScheduledTask[]): void {
    const { state } = this.#options;
    const { schedules } = state.getSnapshot();
    const next = keepUnchanged(schedules, tasks);
    if (next !== schedules) state.commit({ schedules: next });
    this.#revealPlanned();
  }

  #revealPlanned(): void {
    const { selected, schedules } = this.#options.state.getSnapshot();
    const taskId = selected === null ? undefined : this.#planned.get(selected);
    if (selected === null || !schedules.some(({ id }) => id === taskId)) return;
    this.#planned.delete(selected);
    this.openScheduleSidebar(selected, taskId);
  }

  /** The form has made a task of the words that still stand there. */
  #emptyComposer(words: string | undefined): void {
    const { composer } = this.#options;
    const capture = composer.capture();
    const isSame = capture.draft.trim().replace(/^\/schedule\s+/i, "") === words;
    if (words && isSame) composer.complete({ ...capture, attachments: [] });
  }

  #openForm(words: string): void {
    const { state, canvas } = this.#options;
    canvas.openCanvas(scheduleCanvasItem(state.getSnapshot().selected, words));
  }

  async #submit(
    source: "text" | "form",
    payload: unknown,
    send: (api: SchedulesApi, chatId: string, id: string) => Promise<ScheduledTask>,
  ): Promise<ReadingOutcome> {
    const { api, state, translate, notices, composer } = this.#options;
    if (!api?.schedules) {
      notices.setNotice(translate("common.previewOnly"));
      return "failed";
    }
    const isSameAccount = state.noteAccount();
    const capture = composer.capture();
    const id = this.#submissions.idFor(capture, state.getSnapshot().chat, source, payload);
    // Until the task is there, a new chat is one that no list shows.
    const release = composer.holdAttachmentChat(capture.session);
    try {
      const task = await send(api.schedules, await this.#chatFor(capture), id);
      if (!isSameAccount()) return "failed";
      this.#submissions.arrived(capture, source, id);
      await this.#accept(capture, task);
      return "made";
    } catch (error) {
      if (!isSameAccount()) return "failed";
      if (isUnread(error)) return "unread";
      notices.notifyError(error);
      return "failed";
    } finally {
      release();
    }
  }

  /** A chat that holds the attachments of a new message may have been made with other settings. */
  async #chatFor(capture: ComposerCapture): Promise<string> {
    const { api, composer } = this.#options;
    const { selected, stagedChatId, agent, config } = capture;
    if (selected === null && stagedChatId !== null) {
      const { model, effort, permission } = config;
      const settings = { agent, ...(model && { model }), ...(effort && { effort }), permission };
      await api?.chats?.update?.(stagedChatId, settings);
    }
    return composer.ensureAttachmentChat(capture);
  }

  async #accept(capture: ComposerCapture, task: ScheduledTask): Promise<void> {
    const { state, translate, notices, chats, composer } = this.#options;
    const isListed = () => state.getSnapshot().schedules.some(({ id }) => id === task.id);
    if (!isListed()) await this.refreshScheduleList().catch(() => undefined);
    if (capture.selected === null) await chats.ensureChat(capture);
    if (!composer.isCurrent(capture) || !isListed()) return;
    this.openScheduleSidebar(task.chatId, task.id);
    const { title, promptInfo, alreadyScheduled } = task;
    const { frequency, detail } = scheduleSummary(task, translate, documentLanguage());
    const when = task.kind === "once" ? detail : joined(frequency, detail);
    const key = alreadyScheduled
      ? "schedule.alreadyScheduled"
      : promptInfo?.source === "original"
        ? "schedule.createdOriginal"
        : "schedule.created";
    notices.setNotice(translate(key, { title, when }));
  }

  async #ask<Answer>(
    question: (api: SchedulesApi) => Promise<Answer> | undefined,
  ): Promise<Answer | undefined> {
    const { api, state, notices } = this.#options;
    const isSameAccount = state.noteAccount();
    const revision = this.#revision;
    try {
      const answer = api?.schedules && (await question(api.schedules));
      if (!isSameAccount()) return undefined;
      // Usually an event has brought what has changed.
      if (revision === this.#revision) this.refreshScheduleList().catch(() => undefined);
      return answer;
    } catch (error) {
      if (isSameAccount()) notices.notifyError(error);
      return undefined;
    }
  }

  /** The list changes before the answer is there. Without one, it is read again. */
  async #askAhead<Answer>(
    change: (tasks: readonly ScheduledTask[]) => readonly ScheduledTask[],
    question: (api: SchedulesApi) => Promise<Answer> | undefined,
  ): Promise<Answer | undefined> {
    const { state } = this.#options;
    const { schedules: before } = state.getSnapshot();
    this.#revision += 1;
    const revision = this.#revision;
    state.commit({ schedules: change(before) });
    const answer = await this.#ask(question);
    if (answer === undefined && revision === this.#revision) {
      this.#revision += 1;
      state.commit({ schedules: before });
    }
    return answer;
  }
}

const isUnread = (error: unknown) =>
  error instanceof Error && error.message.includes(errorMarker("schedule-parse"));

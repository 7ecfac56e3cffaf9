import type { ScheduledTask, SchedulePromptInfo } from "@zundra/protocol/records/schedules";
import { useEffect, useRef, useState } from "react";
import {
  detectTiming,
  emptyForm,
  firstRunOf,
  isScheduleFormValid,
  type ScheduleForm,
  changesOf,
  scheduleFormFromTask,
  scheduleTimingChanged,
  structuredScheduleFromForm,
  structuredScheduleFromParse,
} from "../facts/schedules/schedule-form.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { understoodTiming } from "./understood-timing.ts";

/** The prompt that the runs will send, before it is saved. */
export interface PromptPreview {
  prompt: string;
  info: SchedulePromptInfo | undefined;
  draftId?: string | undefined;
  /** Saving sends it. */
  apply: boolean;
}

export interface ScheduleFormOptions {
  task?: ScheduledTask | undefined;
  /** A request in which nobody found a time. */
  words?: string | undefined;
  /** One line, in which the time may stand, too. */
  isQuick: boolean;
  onExpand: () => void;
  onCancel: () => void;
  onSaved: () => void;
}

export type ScheduleFormState = ReturnType<typeof useScheduleForm>;

const isOnce = (cadence: ScheduleForm["cadence"]) => cadence === undefined || cadence === "once";

/** The form for a schedule, with all that it does. One line and the whole form share it. */
export function useScheduleForm(options: ScheduleFormOptions) {
  const { task, words, isQuick, onExpand, onCancel, onSaved } = options;
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const [first] = useState(() =>
    task
      ? scheduleFormFromTask(task)
      : { ...emptyForm(), ...(words !== undefined && understoodTiming(words)) },
  );
  const [form, setForm] = useState<ScheduleForm>(first);
  const [isDetecting, setIsDetecting] = useState(true);
  const [preview, setPreview] = useState<PromptPreview>();
  const [isPreparing, setIsPreparing] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const unreadNote = ({ cadence }: Partial<ScheduleForm>) =>
    cadence ? "" : t("feedback.scheduleParse.title");
  const [error, setError] = useState(words === undefined ? "" : unreadNote(first));
  /** Only the newest preview counts, and none once the form has gone. */
  const generation = useRef(0);
  const saving = useRef(false);
  useEffect(() => () => void (generation.current += 1), []);

  const detected = isQuick && isDetecting ? detectTiming(form.prompt) : undefined;
  const parse = detected === "invalid" ? undefined : detected;
  const isTimingNew = !task || scheduleTimingChanged(first, form);
  const hasRequest = (parse ? parse.prompt : form.prompt).trim() !== "";
  // What the line doesn't tell, a model is asked for.
  const isUnread = isQuick && !task && !detected && !form.cadence;
  const firstRunAt = parse ? parse.nextRunAt : firstRunOf(form);
  const isWrongCron = !parse && form.cadence === "cron" && !firstRunAt && form.cron.trim() !== "";
  const isTimed =
    parse !== undefined || isUnread || (isScheduleFormValid(form, isTimingNew) && !isWrongCron);
  const isPromptBlank = preview?.apply === true && preview.prompt.trim() === "";
  const canSubmit =
    !isSaving && !isPreparing && !isPromptBlank && detected !== "invalid" && hasRequest && isTimed;

  const dropPreview = () => {
    generation.current += 1;
    setPreview(undefined);
    setIsPreparing(false);
  };

  const beginAnew = () => {
    setForm(emptyForm());
    setIsDetecting(true);
    dropPreview();
  };

  const change = (changes: Partial<ScheduleForm>) => {
    setError("");
    // Or the next line would keep a time that was chosen for another.
    if (isQuick && changes.prompt === "") {
      beginAnew();
      return;
    }
    const { prompt, cadence } = changes;
    const isOtherKind = cadence !== undefined && isOnce(cadence) !== isOnce(form.cadence);
    const isReviewed = preview?.info?.source === "reviewed" && !isPreparing;
    if (prompt !== undefined || (isOtherKind && !isReviewed)) dropPreview();
    if (Object.keys(changes).some((name) => name !== "prompt" && name !== "title")) {
      setIsDetecting(false);
    }
    setForm((before) => ({ ...before, ...changes }));
  };

  /** Opens the whole form with what is known of the time. */
  const expand = (changes: Partial<ScheduleForm> = {}) => {
    setIsDetecting(false);
    setError("");
    setForm((before) => ({
      ...(parse ? { ...scheduleFormFromTask(parse), title: before.title } : before),
      ...changes,
    }));
    onExpand();
  };

  const previewPrompt = async (isFresh = false) => {
    const request = form.prompt.trim();
    if (isPreparing || isSaving || !request) return;
    const known = task && (task.userRequest ?? task.prompt).trim();
    if (task && !isFresh && request === known) {
      setPreview({ prompt: task.prompt, info: task.promptInfo, apply: false });
      return;
    }
    generation.current += 1;
    const own = generation.current;
    setIsPreparing(true);
    setError("");
    try {
      const recurring = form.cadence !== undefined && form.cadence !== "once";
      const drafted = await store.schedules.previewSchedulePrompt(request, recurring);
      if (own === generation.current) setPreview({ ...drafted, apply: true });
    } catch {
      if (own === generation.current) setError(t("schedule.previewError"));
    }
    if (own === generation.current) setIsPreparing(false);
  };

  const reviewed = (prompt: string) =>
    setPreview((before) => ({
      prompt,
      info: { source: "reviewed" },
      draftId: before?.draftId,
      apply: true,
    }));

  const save = async (now: ScheduleForm): Promise<"made" | "unread" | "failed"> => {
    const { schedules } = store;
    const draft = preview?.apply && {
      executionPrompt: preview.prompt.trim(),
      ...(preview.draftId && { draftId: preview.draftId }),
    };
    if (isUnread) return schedules.readSchedule(now.prompt);
    if (task) {
      const isSaved = await schedules.updateSchedule(task.id, {
        ...changesOf(first, now),
        ...draft,
      });
      return isSaved ? "made" : "failed";
    }
    // The line is read again: "in 15 minutes" counts from now.
    const read = parse && detectTiming(now.prompt);
    const isRead = read !== undefined && read !== "invalid";
    const timed = isRead
      ? structuredScheduleFromParse(read, now.title)
      : structuredScheduleFromForm(now);
    const isSaved = await schedules.createStructuredSchedule({ ...timed, ...draft });
    return isSaved ? "made" : "failed";
  };

  /** `changes`: what a field holds that hasn't told it yet. */
  const submit = async (changes: Partial<ScheduleForm> = {}) => {
    const now = { ...form, ...changes };
    if (!canSubmit || saving.current) return;
    saving.current = true;
    setIsSaving(true);
    setError("");
    const outcome = await save(now);
    saving.current = false;
    setIsSaving(false);
    if (outcome === "made") {
      if (!task) beginAnew();
      onSaved();
    } else if (outcome === "unread") {
      const understood = understoodTiming(now.prompt);
      expand(understood);
      setError(unreadNote(understood));
    } else setError(t("schedule.saveError"));
  };

  const cancel = () => {
    generation.current += 1;
    setIsPreparing(false);
    onCancel();
  };

  return {
    task,
    form,
    change,
    expand,
    /** The time that stands in the line. */
    parse,
    isInvalid: detected === "invalid" || isWrongCron,
    isRequestMissing: parse !== undefined && !hasRequest,
    nextRunAt: !isTimingNew ? task.nextRunAt : isTimed && !isUnread ? firstRunAt : undefined,
    preview,
    previewPrompt,
    reviewed,
    isPreparing,
    isSaving,
    error,
    canSubmit,
    submit,
    cancel,
  };
}

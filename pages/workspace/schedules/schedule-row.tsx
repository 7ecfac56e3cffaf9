import type { ScheduledTask, ScheduleRun } from "@zundra/protocol/records/schedules";
import { memo, type ReactNode, useEffect, useRef, useState } from "react";
import { modelDisplayName } from "../facts/models/models.ts";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { inWrittenOrder } from "../kit/reading/written-order.ts";
import { documentLanguage } from "../store/page/language-preference.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { scheduleActions } from "./schedule-actions.ts";
import { hasRunTurn } from "./run-turns.ts";
import { formatScheduleTime } from "../facts/schedules/schedule-form.ts";
import {
  bindingText,
  joined,
  lastTimeOf,
  promptOriginalNote,
  rowMeta,
  scheduleErrorText,
  scheduleRunState,
  scheduleSummary,
  stateIcons,
  stateLabel,
} from "../facts/schedules/schedule-rows.ts";

interface ScheduleRowProps {
  task: ScheduledTask;
  isOpen: boolean;
  /** It is to be seen. */
  isRevealed: boolean;
  onToggle: (id: string) => void;
  onEdit: (id: string) => void;
}

/** One task: when it runs, what it did, and what can be done with it. Drawn again only when it has changed. */
export const ScheduleRow = memo(function ScheduleRow(props: ScheduleRowProps) {
  const { task, isOpen, isRevealed, onToggle } = props;
  const { t } = useTranslation();
  const row = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (isRevealed) row.current?.scrollIntoView({ block: "nearest" });
  }, [isRevealed]);
  const state = scheduleRunState(task);
  const isAtWork = state === "preparing" || state === "running";
  const run = task.runs?.at(-1);
  return (
    <li
      ref={row}
      className={`schedule-row${isOpen ? " is-open" : ""}`}
      data-row={task.id}
      data-state={state}
    >
      {isAtWork ? <span className="spinner" /> : <Icon name={stateIcons[state] ?? "clock"} />}
      <button
        type="button"
        className="schedule-summary"
        aria-expanded={isOpen}
        onClick={() => onToggle(task.id)}
      >
        <span className="schedule-name" dir="auto">
          {task.title}
        </span>
        <RowMeta task={task} isOpen={isOpen} />
      </button>
      <span className="schedule-actions">
        {run && (
          <RunLink taskId={task.id} chatId={task.chatId} run={run}>
            {(open, label) => <IconButton icon="message" label={label} onClick={open} />}
          </RunLink>
        )}
        <RowActions {...props} />
      </span>
      {isOpen && <Details task={task} label={t("schedule.executionPrompt")} />}
    </li>
  );
});

function RowMeta({ task, isOpen }: Pick<ScheduleRowProps, "task" | "isOpen">) {
  const { t } = useTranslation();
  const state = scheduleRunState(task);
  const isTold = state !== "scheduled" && !(isOpen && state === "completed");
  const label = isTold ? stateLabel(state, t) : undefined;
  const more = isOpen || state === "preparing" ? "" : rowMeta(task, t, documentLanguage());
  if (!label && !more) return null;
  return (
    <span className="schedule-meta">
      {label && <b>{label}</b>}
      {label && more && " · "}
      {more}
    </span>
  );
}

function RowActions({ task, onEdit }: ScheduleRowProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu, dialog } = useMenuHost();
  const [isRunning, setIsRunning] = useState(false);
  const run = async () => {
    setIsRunning(true);
    await store.schedules.runScheduleNow(task.id);
    setIsRunning(false);
  };
  return (
    <button
      type="button"
      className="icon-button"
      aria-label={t("schedule.actionsFor", { name: task.title })}
      data-tooltip={t("schedule.taskActions")}
      aria-haspopup="menu"
      aria-expanded="false"
      disabled={isRunning}
      onClick={({ currentTarget }) =>
        openMenu(
          currentTarget,
          () => scheduleActions({ store, t, dialog, taskId: task.id, run, edit: onEdit }),
          false,
          true,
        )
      }
    >
      {isRunning ? <span className="spinner" /> : <Icon name="more" />}
    </button>
  );
}

interface RunLinkProps {
  taskId: string;
  chatId: string;
  run: ScheduleRun;
  children: (open: () => void, label: string) => ReactNode;
}

/** Leads to what a run has said, as long as that is in the chat. */
function RunLink({ taskId, chatId, run, children }: RunLinkProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const isThere = useWorkspaceValue(
    ({ chat }) => chat?.id === chatId && hasRunTurn(chat.turns, taskId, run),
  );
  if (!isThere) return null;
  const label = t(run.status === "completed" ? "schedule.viewResult" : "schedule.viewRun");
  return children(() => store.schedules.openScheduleResult(taskId, run.id), label);
}

const folded = (text: string) => text.trim().replace(/\s+/g, " ");

function Details({ task, label }: { task: ScheduledTask; label: string }) {
  const { t } = useTranslation();
  const { prompt, title, promptInfo, preparingPrompt, runs = [] } = task;
  const error = scheduleErrorText(task, t);
  const note = promptOriginalNote(promptInfo, t);
  const noteLine = note && <p className="schedule-prompt-note">{note}</p>;
  // What a model wrote may hold words that only models see.
  const isWritten = promptInfo?.source === "agent" || promptInfo?.source === "model";
  const words = (
    <p className="schedule-prompt" dir="auto">
      {isWritten ? inWrittenOrder(prompt) : prompt}
    </p>
  );
  return (
    <div className="schedule-details">
      <Facts task={task} />
      {!preparingPrompt &&
        (folded(prompt) === folded(title) ? (
          <details className="schedule-runs">
            <Summary>{label}</Summary>
            {words}
            {noteLine}
          </details>
        ) : (
          <>
            <h4>{label}</h4>
            {words}
            {noteLine}
          </>
        ))}
      {error && (
        <p role="alert" dir="auto">
          {error}
        </p>
      )}
      {runs.length > 1 && <EarlierRuns task={task} runs={runs.slice(0, -1).toReversed()} />}
    </div>
  );
}

const Summary = ({ children }: { children: ReactNode }) => (
  <summary>
    {children}
    <Icon name="chevronDown" className="fold" />
  </summary>
);

function EarlierRuns({ task, runs }: { task: ScheduledTask; runs: readonly ScheduleRun[] }) {
  const { t } = useTranslation();
  const language = documentLanguage();
  return (
    <details className="schedule-runs">
      <Summary>{t("schedule.earlierRuns", { count: runs.length })}</Summary>
      <ol>
        {runs.map((run) => (
          <li key={run.id}>
            <span className={run.status === "failed" ? "failed" : undefined}>
              {t(`schedule.state.${run.status}`)}
            </span>
            <time>{formatScheduleTime(run.finishedAt ?? run.startedAt, language)}</time>
            <RunLink taskId={task.id} chatId={task.chatId} run={run}>
              {(open, label) => (
                <button type="button" data-tooltip={t("schedule.openRunInChat")} onClick={open}>
                  {label}
                </button>
              )}
            </RunLink>
          </li>
        ))}
      </ol>
    </details>
  );
}

function Facts({ task }: { task: ScheduledTask }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const language = documentLanguage();
  const { kind, enabled, nextRunAt, runAt, lastStatus, runs } = task;
  const { frequency, detail } = scheduleSummary(task, t, language);
  const run = runs?.at(-1);
  const isPlanned = kind === "once" && nextRunAt === runAt;
  const lastLabel =
    lastStatus === "dispatched"
      ? "schedule.triggeredAt"
      : lastStatus === "completed" && run?.finishedAt
        ? "schedule.finishedAt"
        : "schedule.lastRunLabel";
  const modelName = (id: string, agent?: string) =>
    modelDisplayName(store.getSnapshot(), id, agent);
  const binding = bindingText(task, t, modelName);
  const lastBinding = run && bindingText(run, t, modelName);
  const facts = [
    kind === "once"
      ? ["schedule.plannedTime", detail]
      : ["schedule.specCadence", joined(frequency, detail)],
    ["schedule.specNext", enabled && !isPlanned && formatScheduleTime(nextRunAt, language)],
    [lastLabel, formatScheduleTime(lastTimeOf(task), language)],
    ["schedule.runsWith", binding],
    ["schedule.lastRanWith", lastBinding !== binding && lastBinding],
  ] as const;
  return (
    <dl>
      {facts.map(
        ([key, value]) =>
          value && (
            <div key={key}>
              <dt>{t(key)}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  );
}

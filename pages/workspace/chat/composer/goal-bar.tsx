import type { GoalState } from "@zundra/protocol/records/goals";
import { readableText } from "@zundra/protocol/user-error";
import { useEffect, useState } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { durationParts } from "../../kit/time/turn-time.ts";
import { useSecond } from "../../kit/time/use-second.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import "./goal-bar.css";

/** Characters that stand in one line of the bar. */
const shortObjective = 72;
/** Milliseconds that a goal which was reached stays. */
const praise = { fadesAfter: 3400, goesAfter: 3850 };

/** What was reached goes by itself; true while it does. */
function useFading({ id, status }: GoalState): boolean {
  const { store } = useWorkspace();
  const [faded, setFaded] = useState<string>();
  useEffect(() => {
    if (status !== "completed") return undefined;
    const timers = [
      setTimeout(() => setFaded(id), praise.fadesAfter),
      setTimeout(() => void store.goals.dismissGoal(), praise.goesAfter),
    ];
    return () => {
      for (const timer of timers) clearTimeout(timer);
    };
  }, [store, id, status]);
  return status === "completed" && faded === id;
}

function Objective({ text }: { text: string }) {
  const [isOpen, setOpen] = useState(false);
  const isLong = text.length > shortObjective || text.includes("\n");
  if (!isLong) return <bdi className="goal-objective">{text}</bdi>;
  return (
    <button
      type="button"
      className="goal-objective"
      aria-expanded={isOpen}
      data-tooltip={isOpen ? undefined : text}
      onClick={() => setOpen(!isOpen)}
    >
      <bdi>{text}</bdi>
    </button>
  );
}

const icons = { completed: "check", failed: "alert", paused: "rocket", stopped: "rocket" } as const;

function Bar({ goal }: { goal: GoalState }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { status, objective, iteration, maxIterations, startedAt, completedAt, lastError } = goal;
  const isRunning = status === "running";
  const now = useSecond(isRunning);
  const isFading = useFading(goal);
  const { pauseGoal, resumeGoal, stopGoal, dismissGoal } = store.goals;
  const canResume = status === "paused" || status === "failed";
  const canDismiss = status === "failed" || status === "stopped";

  // That there were no more passes is why it pauses.
  const isAtEnd = status === "paused" && iteration >= maxIterations;
  const current = isAtEnd ? `${iteration}/${maxIterations}` : iteration;
  const notes = [
    iteration > 1 && t("goal.pass", { current }),
    !isRunning && t(`goal.${status}`),
    durationParts(startedAt, completedAt, now),
  ];
  return (
    <section
      className="goal-bar"
      aria-label={t("goal.title")}
      data-status={status}
      data-fading={isFading || undefined}
    >
      {isRunning ? <span className="spinner" /> : <Icon name={icons[status]} />}
      <Objective key={goal.id} text={objective} />
      <span className="goal-notes">{notes.filter(Boolean).join(" · ")}</span>
      {isRunning && (
        <IconButton icon="pause" label={t("goal.pause")} onClick={() => void pauseGoal()} />
      )}
      {canResume && (
        <IconButton icon="play" label={t("goal.resume")} onClick={() => void resumeGoal()} />
      )}
      {(isRunning || status === "paused") && (
        <IconButton icon="stop" label={t("goal.stop")} onClick={() => void stopGoal()} />
      )}
      {canDismiss && (
        <IconButton icon="x" label={t("goal.dismiss")} onClick={() => void dismissGoal()} />
      )}
      {lastError && (
        <p className="goal-error" role="alert">
          {readableText(lastError, t)}
        </p>
      )}
    </section>
  );
}

/** What the open chat works towards. */
export function GoalBar() {
  const goal = useWorkspaceValue(({ activeGoal }) => activeGoal);
  const isShown = useWorkspaceValue(({ activeGoal, selected }) => activeGoal?.chatId === selected);
  return goal && isShown ? <Bar goal={goal} /> : null;
}

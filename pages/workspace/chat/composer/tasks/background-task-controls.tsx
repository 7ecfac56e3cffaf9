import type { TurnItem } from "@zundra/protocol/records/turn";
import { useState } from "react";
import { useAction } from "../../../kit/use-action.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useTaskOrders } from "./use-task-orders.ts";
import "./agent-tasks.css";

interface BackgroundTaskControlsProps {
  chatId: string;
  task: TurnItem;
  /** The agent that runs the task can be asked. */
  connected: boolean;
}

const isFinished = (status = "") => ["completed", "failed", "interrupted"].includes(status);

function Controls({ chatId, task, connected }: BackgroundTaskControlsProps) {
  const { t } = useTranslation();
  const { isRunning, error, run } = useAction();
  const [read, setRead] = useState<{ text: string; truncated: boolean; before: unknown }>();
  const act = useTaskOrders()?.background;
  const { taskId = "", status } = task;
  const ask = (action: "output" | "stop") =>
    void run(async () => {
      const before = task.output;
      const answer = await act?.(chatId, taskId, action);
      if (answer) setRead({ ...answer, before });
    });
  // The task itself may have told more since it was read.
  const isNewest = read !== undefined && read.before === task.output;
  const output = isNewest ? read.text : task.output;
  return (
    <div className="task-controls">
      {act && (
        <div className="task-actions">
          <button
            type="button"
            className="button"
            disabled={!connected || isRunning}
            onClick={() => ask("output")}
          >
            {t("ui.a429e8ba85de")}
          </button>
          <button
            type="button"
            className="button"
            disabled={!connected || isRunning || isFinished(status)}
            onClick={() => ask("stop")}
          >
            {t("ui.cfb0029e791c")}
          </button>
        </div>
      )}
      {error && (
        <p className="task-error" role="alert">
          {error}
        </p>
      )}
      {output && (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls
        <pre className="task-output" dir="ltr" tabIndex={0}>
          {output}
        </pre>
      )}
      {(isNewest ? read.truncated : task.outputTruncated) && <p>{t("ui.50d9fa780c76")}</p>}
    </div>
  );
}

/** What can be done with a command that runs on by itself. */
export const BackgroundTaskControls = (props: BackgroundTaskControlsProps) => (
  <Controls key={`${props.chatId} ${props.task.taskId}`} {...props} />
);

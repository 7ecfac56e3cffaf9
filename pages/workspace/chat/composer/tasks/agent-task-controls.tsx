import { longestMessage } from "@zundra/protocol/records/chat-input";
import { useState } from "react";
import type { SyntheticEvent } from "react";
import { Icon } from "../../../kit/icons/icon.tsx";
import { fieldReading } from "../../../kit/reading/reading-script.ts";
import { useAction } from "../../../kit/use-action.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useTaskOrders } from "./use-task-orders.ts";
import "./agent-tasks.css";

const takeFocus = (field: HTMLElement | null) => field?.focus({ preventScroll: true });

interface AgentTaskControlsProps {
  chatId: string;
  workerId: string;
  /** The worker can still be spoken to. */
  active: boolean;
  inspectionError?: unknown;
  /** Messages that it hasn't read yet. */
  pendingCount?: number;
}

/** What can be done with a worker of the agent. */
export function AgentTaskControls(props: AgentTaskControlsProps) {
  const { chatId, workerId, active, inspectionError, pendingCount = 0 } = props;
  const { t } = useTranslation();
  const { isRunning, error, run } = useAction();
  const [isWriting, setWriting] = useState(false);
  const [message, setMessage] = useState("");
  const act = useTaskOrders()?.action;
  const canAct = act !== undefined && active;
  const waiting = pendingCount > 0 && t("agentTasks.queuedMessages", { count: pendingCount });
  if (!canAct && !inspectionError && !waiting && !error) return null;

  const send = (event: SyntheticEvent) => {
    event.preventDefault();
    void run(async () => {
      await act?.(chatId, workerId, "message", message);
      setMessage("");
      setWriting(false);
    });
  };
  return (
    <div className="task-controls">
      {Boolean(inspectionError) && <output>{t("agentTasks.historyUnavailable")}</output>}
      {canAct && (
        <div className="task-actions" role="toolbar" aria-label={t("agentTasks.controls")}>
          <button
            type="button"
            className="button"
            aria-expanded={isWriting}
            disabled={isRunning}
            onClick={() => setWriting(!isWriting)}
          >
            <Icon name="message" />
            {t("agentTasks.message")}
          </button>
          <button
            type="button"
            className="button"
            disabled={isRunning}
            onClick={() => void run(() => act(chatId, workerId, "refresh"))}
          >
            <Icon name="refresh" />
            {t("common.refresh")}
          </button>
          <button
            type="button"
            className="button"
            disabled={isRunning}
            onClick={() => void run(() => act(chatId, workerId, "stop"))}
          >
            <Icon name="stop" />
            {t("agentTasks.stop")}
          </button>
        </div>
      )}
      {waiting && <p>{waiting}</p>}
      {canAct && isWriting && (
        <form className="task-message" onSubmit={send}>
          <textarea
            ref={takeFocus}
            className="input"
            rows={2}
            maxLength={longestMessage}
            aria-label={t("agentTasks.message")}
            placeholder={t("agentTasks.messagePlaceholder")}
            disabled={isRunning}
            value={message}
            {...fieldReading(message)}
            onChange={(event) => setMessage(event.target.value)}
          />
          <button
            type="submit"
            className="button primary"
            disabled={isRunning || message.trim() === ""}
          >
            {t("common.send")}
          </button>
        </form>
      )}
      {error && (
        <p className="task-error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}

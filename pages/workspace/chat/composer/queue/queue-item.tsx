import type { ProjectRecord } from "@zundra/protocol/records/projects";
import type { QueuedMessage } from "@zundra/protocol/records/queue";
import type { KeyboardEvent, PointerEvent } from "react";
import { IconButton } from "../../../kit/icon-button.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { QueuedMessageBody } from "./queued-message-body.tsx";

export interface QueueAction {
  icon: IconName;
  /** The key of its name. */
  label: string;
  run: (item: QueuedMessage) => unknown;
  /** Not every message can take it. */
  fits?: (item: QueuedMessage) => boolean;
}

interface QueueItemProps {
  item: QueuedMessage;
  projects: readonly ProjectRecord[];
  /** From 1; nothing where there is only one. */
  number: number | undefined;
  canMove: boolean;
  /** In the list as it stands. */
  index: number;
  actions: readonly QueueAction[];
  isPaused: boolean;
  isBusy: boolean;
  /** Others wait behind it while it is on its way. */
  isFirstOut?: boolean;
  /** It follows the pointer. */
  isDragged?: boolean;
  /** Pixels by which it makes room for another. */
  shift: number;
  onAct: (action: QueueAction, item: QueuedMessage) => void;
  onMove: (index: number, step: 1 | -1) => void;
  onPointerDown: (event: PointerEvent<HTMLElement>, index: number) => void;
}

/** One waiting message. */
export function QueueItem(props: QueueItemProps) {
  const { item, projects, number, canMove, index, actions, isPaused, isBusy, shift } = props;
  const { t } = useTranslation();
  const { text, displayText = text, attachments, status } = item;
  const isSending = status === "sending";

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!event.altKey || event.target !== event.currentTarget || !step) return;
    event.preventDefault();
    props.onMove(index, step as 1 | -1);
  };
  return (
    <li
      className="queue-item"
      data-queue-id={item.id}
      data-dragged={props.isDragged || undefined}
      data-state={isPaused && !isSending ? "paused" : status}
      style={shift ? { translate: `0 ${shift}px` } : undefined}
      {...(canMove &&
        !isSending && {
          tabIndex: 0,
          "aria-keyshortcuts": "Alt+ArrowUp Alt+ArrowDown",
          onKeyDown,
          onPointerDown: (event) => props.onPointerDown(event, index),
        })}
    >
      <span className="queue-index" aria-hidden="true">
        {number ?? "•"}
      </span>
      <QueuedMessageBody
        text={displayText.trim()}
        attachments={attachments}
        projects={projects}
        sentAt={isSending ? undefined : item.sentAt}
      />
      {props.isFirstOut && <span className="badge">{t("queue.sending")}</span>}
      {!isSending && (
        <span className="queue-item-actions">
          {actions
            .filter(({ fits }) => fits?.(item) ?? true)
            .map((action) => (
              <IconButton
                key={action.label}
                icon={action.icon}
                label={`${t(action.label)} ${index + 1}`}
                data-tooltip={t(action.label)}
                disabled={isBusy}
                onClick={() => props.onAct(action, item)}
              />
            ))}
        </span>
      )}
    </li>
  );
}

import { useMemo, useState } from "react";
import { type PlacedProject, projectPrimaryDevice } from "../../../facts/devices/project-device.ts";
import { chatOrConfig } from "../../../facts/open-chat.ts";
import { deviceSentence } from "../../../kit/devices/device-text.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { chatProjectContext } from "../../../store/projects/chat-project-context.ts";
import { isDeviceAway } from "../../../store/sending/waking.ts";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { placeWhile, useQueueDrag } from "./queue-drag.ts";
import { type QueueAction, QueueItem } from "./queue-item.tsx";
import { useQueueOrder } from "./use-queue-order.ts";
import { useWakeQueue } from "./use-wake-queue.ts";
import { queuedMessage } from "./wake-items.ts";
import "./message-queue.css";

function deviceName(snapshot: WorkspaceSnapshot): string | undefined {
  const project = chatProjectContext(snapshot)?.project as PlacedProject | undefined;
  const { devices = [] } = snapshot;
  const { targetDeviceId } = chatOrConfig(snapshot) as { targetDeviceId?: string };
  const target = devices.find(({ deviceId }) => deviceId === targetDeviceId);
  return target?.deviceName ?? projectPrimaryDevice(project, devices)?.name;
}

/** The messages that wait until the chat's device is back. */
export function WakeQueue() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const chatId = useWorkspaceValue(({ selected }) => selected);
  const isAway = useWorkspaceValue(isDeviceAway);
  const device = useWorkspaceValue(deviceName);
  const projects = useWorkspaceValue((snapshot) => snapshot.projects);
  // A message has left the composer.
  const isEmpty = useWorkspaceValue(({ draft }) => draft === "");
  const { items, remove, reorder: askToReorder } = useWakeQueue(chatId, isAway, isEmpty);
  const messages = useMemo(
    () => items.map((item) => queuedMessage(chatId ?? "", item)),
    [chatId, items],
  );
  const { notifyError } = store.notices;
  const { shown, reorder } = useQueueOrder({
    items: messages,
    onReorder: (id, index) => askToReorder?.(id, index),
    onError: notifyError,
  });
  const isSending = (index: number) => shown[index]?.status === "sending";
  const isAnyWaiting = shown.some(({ status }) => status !== "sending");
  const move = (from: number, to: number) => {
    // What is on its way stays first.
    if (to >= 0 && to < shown.length && !isSending(to)) reorder(from, to);
  };
  const { preview, start } = useQueueDrag(move);
  const [isOpen, setOpen] = useState(true);
  if (shown.length === 0) return null;

  const actions: QueueAction[] = remove
    ? [
        {
          icon: "pencil",
          label: "queue.edit",
          run: (item) => store.turns.editQueuedMessage(item, remove),
        },
        { icon: "x", label: "queue.remove", run: ({ id }) => remove(id) },
      ]
    : [];
  return (
    <section className="message-queue offline-wake-queue-panel" aria-label={t("queue.label")}>
      <div className="queue-bar">
        <button
          type="button"
          className="queue-toggle"
          aria-expanded={isOpen}
          aria-label={`${t(isOpen ? "queue.collapse" : "queue.expand")} (${shown.length})`}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name={!isAnyWaiting ? "arrowUp" : isAway ? "clock" : "queueMessages"} />
          {t("queue.label")}
          <span className="queue-count">{shown.length}</span>
          <span className="queue-status">
            {!isAnyWaiting
              ? t("queue.sending")
              : isAway
                ? deviceSentence(t, "shell.wakeQueueHintNamed", "shell.wakeQueueHint", device)
                : t("turn.queuedOffline")}
          </span>
          <Icon name={isOpen ? "chevronDown" : "chevronUp"} />
        </button>
      </div>
      {isOpen && (
        <ol data-sorting={preview ? true : undefined}>
          {shown.map((item, index) => {
            const place = placeWhile(preview, index);
            return (
              <QueueItem
                key={item.id}
                item={item}
                projects={projects}
                number={shown.length > 1 ? place + 1 : undefined}
                canMove={shown.length > 1 && askToReorder !== undefined}
                index={index}
                actions={actions}
                isPaused={false}
                isBusy={false}
                isFirstOut={isAnyWaiting && isSending(index)}
                shift={index === preview?.from ? 0 : (place - index) * (preview?.step ?? 0)}
                onAct={(action, entry) =>
                  void Promise.resolve(action.run(entry)).catch(notifyError)
                }
                onMove={(from, step) => move(from, from + step)}
                onPointerDown={start}
              />
            );
          })}
        </ol>
      )}
    </section>
  );
}

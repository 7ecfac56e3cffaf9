import type { QueuePauseReason, QueueState } from "@zundra/protocol/records/queue";
import { useEffect, useRef, useState } from "react";
import { announce } from "../../../kit/announce.ts";
import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import type { WorkspaceController } from "../../../store/workspace-controller.ts";
import { useComposerState, useDerived } from "../use-composer-state.ts";
import { placeWhile, useQueueDrag } from "./queue-drag.ts";
import { type QueueAction, QueueItem } from "./queue-item.tsx";
import { useQueueOrder } from "./use-queue-order.ts";
import "./message-queue.css";

const pauseTexts: Readonly<Record<QueuePauseReason, string>> = {
  manual: "queue.pausedStatus",
  failed: "queue.pausedFailed",
  interrupted: "queue.pausedInterrupted",
  restarted: "queue.pausedRestarted",
};

/** What can be done with a waiting message now; only what the program offers. */
function actionsOf(
  { api, turns }: WorkspaceController,
  chatId: string,
  { isBusy, canSteer }: { isBusy: boolean; canSteer: boolean },
): QueueAction[] {
  const { steer, interrupt, remove } = api?.messageQueue ?? {};
  const actions: (QueueAction | false | undefined)[] = [
    steer &&
      canSteer && {
        icon: "steer",
        label: "queue.addToTurn",
        run: ({ id }) => steer(chatId, id),
        fits: ({ text, attachments }) => text.trim() !== "" && attachments.length === 0,
      },
    interrupt && {
      icon: isBusy ? "interruptSend" : "arrowUp",
      label: isBusy ? "queue.interruptAndSend" : "queue.sendNow",
      run: ({ id }) => interrupt(chatId, id),
      fits: ({ text, attachments }) => text.trim() !== "" || attachments.length > 0,
    },
    remove && { icon: "pencil", label: "queue.edit", run: (item) => turns.editQueuedMessage(item) },
    remove && { icon: "x", label: "queue.remove", run: ({ id }) => remove(id) },
  ];
  return actions.filter((action) => action !== false && action !== undefined);
}

/** One thing at a time: what is pressed meanwhile does nothing. */
function useSingleAction(onError: (error: unknown) => void) {
  const [isRunning, setRunning] = useState(false);
  const run = async (action: () => unknown) => {
    if (isRunning) return;
    setRunning(true);
    try {
      await action();
    } catch (error) {
      onError(error);
    } finally {
      setRunning(false);
    }
  };
  return { isRunning, run };
}

function Queue({ queue }: { queue: QueueState }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const state = useComposerState();
  const projects = useWorkspaceValue((snapshot) => snapshot.projects);
  const [isOpen, setOpen] = useState(true);
  const { chatId, armed, paused, pauseReason } = queue;
  const { notifyError } = store.notices;
  const { isRunning, run } = useSingleAction(notifyError);
  const { reorder: askToReorder, pause, resume } = store.api?.messageQueue ?? {};

  const { shown, reorder } = useQueueOrder({
    items: queue.items,
    onReorder: (id, index) => askToReorder?.(chatId, id, index),
    onError: notifyError,
  });
  const { preview, start } = useQueueDrag(reorder);

  const isPaused = paused || !armed;
  const toggle = isPaused ? resume : pause;
  const hint = state.isBusy ? t("queue.hint") : "";
  const actions = actionsOf(store, chatId, state);
  const isNumbered = shown.length > 1;

  return (
    <section className="message-queue" aria-label={t("queue.label")}>
      <div className="queue-bar">
        <button
          type="button"
          className="queue-toggle"
          aria-expanded={isOpen}
          aria-label={`${t(isOpen ? "queue.collapse" : "queue.expand")} (${shown.length})`}
          onClick={() => setOpen(!isOpen)}
        >
          <Icon name={isPaused ? "pauseCircle" : "queueMessages"} />
          {t("queue.label")}
          <span className="queue-count">{shown.length}</span>
          <span className="queue-status">
            {isPaused ? t(pauseTexts[pauseReason ?? "manual"]) : hint}
          </span>
        </button>
        {toggle && (
          <IconButton
            icon={isPaused ? "play" : "pause"}
            label={t(isPaused ? "queue.resume" : "queue.pauseDelivery")}
            disabled={isRunning}
            onClick={() => void run(() => toggle(chatId))}
          />
        )}
      </div>
      {isOpen && (
        <ol data-sorting={preview ? true : undefined}>
          {shown.map((item, index) => {
            const place = placeWhile(preview, index);
            const isDragged = index === preview?.from;
            return (
              <QueueItem
                key={item.id}
                item={item}
                projects={projects}
                number={isNumbered ? place + 1 : undefined}
                canMove={isNumbered && !isRunning && askToReorder !== undefined}
                index={index}
                actions={actions}
                isPaused={isPaused}
                isBusy={isRunning}
                isDragged={isDragged}
                shift={isDragged ? 0 : (place - index) * (preview?.step ?? 0)}
                onAct={(action, entry) => void run(() => action.run(entry))}
                onMove={(from, step) => {
                  const to = from + step;
                  if (to >= 0 && to < shown.length) reorder(from, to);
                }}
                onPointerDown={start}
              />
            );
          })}
        </ol>
      )}
    </section>
  );
}

const waiting = ({ queueState }: WorkspaceSnapshot): QueueState | undefined =>
  queueState && {
    ...queueState,
    items: queueState.items.filter(({ status }) => status !== "sending"),
  };

/** The messages that wait until the open chat is free; those on their way are shown in the chat. */
export function MessageQueue() {
  const { t } = useTranslation();
  const queue = useDerived(waiting);
  const { chatId, items } = queue ?? {};
  const count = items?.length ?? 0;
  const told = useRef({ chatId, count });
  useEffect(() => {
    const before = told.current;
    told.current = { chatId, count };
    if (chatId === before.chatId && count > before.count) announce(t("queue.added"));
  }, [chatId, count, t]);
  return queue && queue.items.length > 0 ? <Queue key={queue.chatId} queue={queue} /> : null;
}

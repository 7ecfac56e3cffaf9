import { itemsForChat } from "@zundra/protocol/chat-list";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { ScheduleQuickAdd } from "./schedule-quick-add.tsx";
import { ScheduleRow } from "./schedule-row.tsx";
import "./schedules.css";

/** The schedules of the open chat, and the form that makes them. */
export function ScheduleSidebar() {
  const words = useWorkspaceValue(({ canvasItem }) =>
    canvasItem?.kind === "schedule" ? canvasItem.content : undefined,
  );
  return <Schedules key={words} words={words} />;
}

/** `words`: a request in which nobody found a time. The form opens with it. */
function Schedules({ words }: { words: string | undefined }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const schedules = useWorkspaceValue((snapshot) => snapshot.schedules);
  const selected = useWorkspaceValue((snapshot) => snapshot.selected);
  const focusId = useWorkspaceValue((snapshot) => snapshot.scheduleFocusId);
  const tasks = useMemo(() => itemsForChat(schedules, selected), [schedules, selected]);
  const [openId, setOpenId] = useState(focusId);
  const [isWriting, setIsWriting] = useState(words !== undefined);
  const [editedId, setEditedId] = useState<string>();
  const box = useRef<HTMLDivElement>(null);

  const [revealedId, setRevealedId] = useState(focusId);
  if (focusId !== revealedId) {
    setRevealedId(focusId);
    if (focusId !== undefined) setOpenId(focusId);
  }
  const toggle = useCallback(
    (id: string) => setOpenId((open) => (open === id ? undefined : id)),
    [],
  );

  const edited = tasks.find(({ id }) => id === editedId);
  /** Where the keys go on when a form has closed. */
  const backTo = useRef<string>(undefined);
  useEffect(() => {
    if (edited || isWriting || !backTo.current) return;
    box.current?.querySelector<HTMLElement>(backTo.current)?.focus({ preventScroll: true });
    backTo.current = undefined;
  }, [edited, isWriting]);
  const endEditing = () => {
    if (edited) backTo.current = `[data-row="${CSS.escape(edited.id)}"] [aria-haspopup]`;
    setEditedId(undefined);
  };
  const endWriting = () => {
    backTo.current = "[data-autofocus]";
    setIsWriting(false);
  };
  const title = edited ? "schedule.editSchedule" : isWriting ? "schedule.new" : "schedule.title";
  return (
    <section className="schedule-sidebar" aria-label={t(title)}>
      <header className="canvas-header">
        <h2>{t(title)}</h2>
        <IconButton
          icon="x"
          label={t("schedule.closeSidebar")}
          onClick={store.canvas.closeCanvas}
        />
      </header>
      <div ref={box} className="schedule schedule-sidebar-list">
        <div hidden={edited !== undefined} className="schedule-new">
          <ScheduleQuickAdd
            words={words}
            isQuick={!isWriting}
            onExpand={() => setIsWriting(true)}
            onCancel={endWriting}
            onSaved={() => setIsWriting(false)}
          />
        </div>
        {edited && (
          <ScheduleQuickAdd
            key={edited.id}
            task={edited}
            isQuick={false}
            onExpand={() => {}}
            onCancel={endEditing}
            onSaved={endEditing}
          />
        )}
        {!edited && !isWriting && tasks.length > 0 && (
          <ol className="schedule-list" aria-label={t("schedule.title")}>
            {tasks.map((task) => (
              <ScheduleRow
                key={task.id}
                task={task}
                isOpen={task.id === openId}
                isRevealed={task.id === focusId}
                onToggle={toggle}
                onEdit={setEditedId}
              />
            ))}
          </ol>
        )}
        {!edited && !isWriting && tasks.length === 0 && (
          <div className="schedule-empty">
            <Icon name="clock" />
            <p>{t("schedule.emptyChat")}</p>
          </div>
        )}
      </div>
    </section>
  );
}

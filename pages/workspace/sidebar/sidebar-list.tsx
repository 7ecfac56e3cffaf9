import { memo, useContext, useLayoutEffect, useRef, useState } from "react";
import type { FocusEvent, KeyboardEvent, ReactNode, RefObject } from "react";
import { isRightToLeft } from "../kit/direction.ts";
import { Icon } from "../kit/icons/icon.tsx";
import type { IconName } from "../kit/icons/icon.tsx";
import { useTranslation } from "../store/language.tsx";
import { SidebarChatRow } from "./chat-row.tsx";
import { SidebarDeviceRow } from "./device-row.tsx";
import { SidebarGroupRow } from "./group-row.tsx";
import { rowElement, useRowDrag } from "./row-drag.ts";
import { type DrawnRow, useRowsInView } from "./rows-in-view.ts";
import { sectionTitles, SidebarSectionRow } from "./section-row.tsx";
import { rowFrame, type RowProps, useSidebarActions } from "./sidebar-actions.ts";
import { SidebarAssistantsContext } from "./sidebar-assistants.ts";
import type { SidebarRow } from "./sidebar-rows.ts";

interface ActionProps extends RowProps<SidebarRow> {
  icon: IconName;
  label: string;
  className?: string;
  onClick: () => void;
}

function ActionRow({ icon, label, className = "", onClick, ...props }: ActionProps) {
  return (
    <button
      type="button"
      {...rowFrame(props)}
      className={`sidebar-nav-item${className}`}
      tabIndex={props.tabIndex}
      onClick={onClick}
    >
      <Icon name={icon} />
      <span>{label}</span>
    </button>
  );
}

function NoUnreadRow(props: RowProps<SidebarRow>) {
  const { t } = useTranslation();
  const { store } = useSidebarActions();
  return (
    <div {...rowFrame(props)} className="sidebar-empty">
      <p>{t("sidebar.noUnread")}</p>
      <button
        type="button"
        className="show-more"
        tabIndex={props.tabIndex}
        onClick={() => store.ui.setUi({ unreadOnly: false })}
      >
        {t("sidebar.showAllChats")}
      </button>
    </div>
  );
}

function MoreRow({
  projectId,
  isAll,
  ...props
}: RowProps<SidebarRow> & { projectId: string; isAll: boolean }) {
  const { t } = useTranslation();
  const { store } = useSidebarActions();
  const toggle = () => {
    const limit = isAll ? 5 : Number.MAX_SAFE_INTEGER;
    store.ui.setUi({ groupLimits: { ...store.getSnapshot().groupLimits, [projectId]: limit } });
  };
  return (
    <button
      type="button"
      {...rowFrame(props)}
      className="show-more"
      tabIndex={props.tabIndex}
      onClick={toggle}
    >
      {t(isAll ? "shell.showLess" : "shell.showMore")}
    </button>
  );
}

const Row = memo(function Row(props: RowProps<SidebarRow>) {
  const { row, ...place } = props;
  const { t } = useTranslation();
  const { menus, newChat } = useSidebarActions();
  const assistants = useContext(SidebarAssistantsContext);
  if (row.kind === "assistant") return assistants && <assistants.Row {...place} row={row} />;
  if (row.kind === "chat") return <SidebarChatRow {...place} row={row} />;
  if (row.kind === "group") return <SidebarGroupRow {...place} row={row} />;
  if (row.kind === "device") return <SidebarDeviceRow {...place} row={row} />;
  if (row.kind === "section") return <SidebarSectionRow {...place} row={row} />;
  if (row.kind === "more") return <MoreRow {...props} {...row} />;
  if (row.kind === "no-unread") return <NoUnreadRow {...props} />;
  return row.kind === "new-chat" ? (
    <ActionRow {...props} icon="compose" label={t("sidebar.newChat")} onClick={newChat} />
  ) : (
    <ActionRow
      {...props}
      className=" sidebar-empty-action"
      icon="newFolder"
      label={t("shell.newProject")}
      onClick={menus.addNewProject}
    />
  );
});

/** How far a key leads; nothing for other keys. */
function stepOf(key: string, count: number): number | undefined {
  if (key === "ArrowDown") return 1;
  if (key === "ArrowUp") return -1;
  if (key === "Home") return -count;
  return key === "End" ? count : undefined;
}

const rowButton = (element: Element | null | undefined) =>
  element?.matches("button") ? element : element?.querySelector("button");

/** Where the keyboard is. With `goes`, the focus is still to follow. */
interface Stop {
  key: string;
  goes: boolean;
  /** The user has put the row there. */
  isMoved?: boolean;
}

/** Leads the keyboard from row to row. */
function useRowKeys(rows: readonly SidebarRow[], list: RefObject<HTMLElement | null>) {
  const [stop, setStop] = useState<Stop>();

  useLayoutEffect(() => {
    if (!stop?.goes) return;
    const element = list.current?.querySelector(`[data-row="${CSS.escape(stop.key)}"]`);
    element?.scrollIntoView({ block: "nearest" });
    rowButton(element)?.focus({ preventScroll: true });
  }, [list, stop]);

  const goTo = (row: SidebarRow | undefined) => row && setStop({ key: row.key, goes: true });

  /** Whether the row could be moved. */
  const move = ({ key, order }: SidebarRow, step: number | undefined): boolean => {
    const target = order?.keys[order.keys.indexOf(key) + (step ?? 0)];
    if (!order || !target || target === key) return false;
    order.place(key, target, step === 1 ? "after" : "before");
    setStop({ key, goes: true, isMoved: true });
    return true;
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
    const element = rowElement(event.target);
    const index = rows.findIndex((row) => row.key === element?.dataset.row);
    const row = rows[index];
    if (!row || ctrlKey || metaKey || shiftKey) return;
    const step = stepOf(key, rows.length);
    const isSideways = key === "ArrowLeft" || key === "ArrowRight";
    if (altKey) {
      if (!move(row, step)) return;
    } else if (step !== undefined) {
      goTo(rows[Math.max(0, Math.min(rows.length - 1, index + step))]);
    } else if (isSideways) {
      const isOpening = (key === "ArrowRight") !== isRightToLeft(event.currentTarget);
      const canTurn = "isOpen" in row && row.canFold && row.isOpen !== isOpening;
      if (canTurn) rowButton(element)?.click();
      else if (!isOpening)
        goTo(rows.findLast((other, place) => place < index && "isOpen" in other));
    } else return;
    event.preventDefault();
  };

  const onFocus = (event: FocusEvent) => {
    const key = rowElement(event.target)?.dataset.row;
    if (key && key !== stop?.key) setStop({ key, goes: false });
  };
  const moved = stop?.isMoved ? rows.find(({ key }) => key === stop.key) : undefined;
  const siblings = moved?.order?.keys;
  const landed = siblings ? `${siblings.indexOf(moved?.key ?? "") + 1} / ${siblings.length}` : "";
  return { stop: stop?.key, landed, handlers: { onKeyDown, onFocus } };
}

/**
 * The rows of the sidebar, of which only those in view are drawn. Tab stops at one of them; arrow keys
 * lead on, open and close what folds, and with Alt put rows into another order.
 */
export function SidebarList({ rows }: { rows: readonly SidebarRow[] }) {
  const { t } = useTranslation();
  const list = useRef<HTMLElement>(null);
  const { tops, height, drawn } = useRowsInView(list, rows);
  // Few ask, and mostly for no row at all: a map of thousands would cost more.
  const placeOf = (key: string | undefined) =>
    key === undefined ? -1 : rows.findIndex((row) => row.key === key);
  const drag = useRowDrag((key) => rows[placeOf(key)]);
  const keys = useRowKeys(rows, list);

  const stop = rows[Math.max(0, placeOf(keys.stop))];
  // Who has the focus or is being dragged must not go, however far one scrolls.
  const kept = [stop, rows[placeOf(drag.source)]].filter((row) => row !== undefined);
  const shown = [...drawn];
  for (const row of kept) {
    const isShown = shown.some((other) => other.row.key === row.key);
    const top = tops[rows.indexOf(row)] ?? 0;
    if (!isShown) shown.push({ row, top, order: top });
  }
  shown.sort((a, b) => a.order - b.order);

  const rowNode = ({ row, top }: DrawnRow) => (
    <Row
      key={row.key}
      row={row}
      top={top}
      marks={drag.markOf(row.key)}
      tabIndex={row.key === stop?.key ? 0 : -1}
    />
  );
  const sections = [undefined, "assistants", "pinned", "projects", "chats", "archived"] as const;
  const sectionNodes = sections.map((section): ReactNode => {
    const own = shown.filter(({ row }) => row.section === section);
    if (own.length === 0 || !section) return own.map(rowNode);
    return (
      <section
        key={section}
        id={section === "archived" ? "sidebar-archived" : undefined}
        className="sidebar-group"
        data-section={section}
        aria-label={t(section === "archived" ? "sidebar.archived" : sectionTitles[section])}
      >
        {own.map(rowNode)}
      </section>
    );
  });

  return (
    <nav
      ref={list}
      id="chatList"
      className="sidebar-scroll"
      aria-label={t("sidebar.chats")}
      {...keys.handlers}
      {...drag.handlers}
    >
      <div className="sidebar-rows" style={{ height }}>
        {sectionNodes}
      </div>
      <output className="visually-hidden">{keys.landed}</output>
    </nav>
  );
}

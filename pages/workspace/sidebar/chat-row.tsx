import { chatActivityTime, isChatActive } from "@zundra/protocol/chat-list";
import { memo } from "react";
import type { MouseEvent } from "react";
import { IconButton } from "../kit/icon-button.tsx";
import { Icon } from "../kit/icons/icon.tsx";
import { hasCjkIdeographs } from "../kit/menus/menu-items.ts";
import { formatRelativeTime } from "../kit/time/relative-time.ts";
import { useTranslation } from "../store/language.tsx";
import type { ChatRow } from "../store/snapshot.ts";
import { useWorkspaceValue } from "../store/workspace-context.tsx";
import { useMinute } from "./minute.ts";
import { rowFrame, type RowProps, useSidebarActions } from "./sidebar-actions.ts";
import type { ChatEntryRow } from "./sidebar-rows.ts";
import { withVisibleMarks } from "../facts/visible-marks.ts";

/** Where each chat stands in the list. Most changes leave it there. */
let places = new Map<string, number>();

/** Every row asks for its chat after each change: looking through thousands would be felt. */
function chatIn(chats: readonly ChatRow[], id: string): ChatRow | undefined {
  const known = chats[places.get(id) ?? -1];
  if (known?.id === id) return known;
  places = new Map(chats.map((chat, place) => [chat.id, place]));
  return chats[places.get(id) ?? -1];
}

function Time({ chat, isNested }: { chat: ChatRow; isNested: boolean }) {
  const time = isNested ? chatActivityTime(chat) : chat.updatedAt;
  return <span className="chat-row-time">{formatRelativeTime(time, useMinute())}</span>;
}

/** How the chat stands: the class of its sign, and the key of what the sign says. */
function signOf({ status, unread, archived }: ChatRow): readonly [string, string] | undefined {
  if (status === "running") return ["spinner", "status.running"];
  if (status === "waiting") return ["waiting-dot", "chat.needsInput"];
  if (status === "error") return ["chat-error", "status.failed"];
  return unread && !archived ? ["unread-dot", "sidebar.unread"] : undefined;
}

interface ActionsProps {
  chat: ChatRow;
  title: string;
  tabIndex: number;
}

function Actions({ chat, title, tabIndex }: ActionsProps) {
  const { id, archived } = chat;
  const { t } = useTranslation();
  const { menus, store } = useSidebarActions();
  const isActive = isChatActive(chat);
  return (
    <span className="sidebar-actions chat-row-actions">
      {archived && (
        <>
          <IconButton
            icon="unarchive"
            label={t("chatMenu.unarchive")}
            tabIndex={tabIndex}
            disabled={isActive}
            onClick={() => void store.chats.toggleArchive(id).catch(() => undefined)}
          />
          <IconButton
            icon="trash"
            className="danger"
            label={t("chatMenu.delete")}
            tabIndex={tabIndex}
            disabled={isActive}
            onClick={() => menus.confirmDeleteChat(id)}
          />
        </>
      )}
      <IconButton
        icon="more"
        className="chat-row-menu"
        label={t("sidebar.chatActions", { title })}
        aria-haspopup="menu"
        aria-expanded="false"
        tabIndex={tabIndex}
        onClick={(event) => menus.chatMenu(id, event.currentTarget)}
      />
    </span>
  );
}

export const SidebarChatRow = memo(function SidebarChatRow(props: RowProps<ChatEntryRow>) {
  const { row, marks, tabIndex } = props;
  const { chatId, isNested } = row;
  const { t } = useTranslation();
  const { menus, openChat } = useSidebarActions();
  const chat = useWorkspaceValue(({ chats }) => chatIn(chats, chatId));
  const isSelected = useWorkspaceValue(({ selected }) => selected === chatId);
  if (!chat) return null;

  const { archived, unread, status } = chat;
  const title = menus.title(chat);
  const [sign, meaning] = signOf(chat) ?? [];
  const signId = `sign-${row.key}`;
  const isUnread = unread && !archived && status !== "running";
  const classes =
    (isSelected ? " selected" : "") +
    (isUnread ? " unread" : "") +
    (isNested ? " nested" : "") +
    (archived ? " archived-row" : "");

  const openMenu = (event: MouseEvent<HTMLElement>) => {
    const button = event.currentTarget.querySelector<HTMLElement>(".chat-row-menu");
    if (!button) return;
    event.preventDefault();
    menus.chatMenu(chatId, button, "sidebar", { x: event.clientX, y: event.clientY });
  };
  return (
    <div
      {...rowFrame(props)}
      className={`chat-row${classes}${marks}`}
      role="presentation"
      onContextMenu={openMenu}
    >
      <button
        type="button"
        className="chat-row-title"
        dir="auto"
        data-cjk={hasCjkIdeographs(title) || undefined}
        aria-current={isSelected ? "page" : undefined}
        // Said with the title, since the arrow keys lead past the sign.
        aria-describedby={meaning && signId}
        tabIndex={tabIndex}
        onClick={() => openChat(chatId)}
      >
        {withVisibleMarks(title)}
      </button>
      <span className="chat-row-state">
        {sign && meaning ? (
          <span id={signId} className={sign}>
            {sign === "chat-error" && <Icon name="alert" />}
            <span className="visually-hidden">{t(meaning)}</span>
          </span>
        ) : (
          <Time chat={chat} isNested={isNested} />
        )}
      </span>
      <Actions chat={chat} title={title} tabIndex={tabIndex} />
    </div>
  );
});

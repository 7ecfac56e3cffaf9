import type { PersonalBot } from "@zundra/protocol/records/assistants";
import type { MouseEvent } from "react";
import { AssistantFace } from "../../kit/assistants/assistant-face.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { hasCjkIdeographs } from "../../kit/menus/menu-items.ts";
import { rowFrame, type RowProps, useSidebarActions } from "../../sidebar/sidebar-actions.ts";
import { useMinute } from "../../sidebar/minute.ts";
import type { AssistantRow } from "../../sidebar/sidebar-rows.ts";
import { useTranslation } from "../../store/language.tsx";
import type { ChatRow } from "../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { useAssistantCommands } from "../assistant-commands.ts";
import { useAssistantMenu } from "../assistant-menu.ts";
import { chatOf } from "./chat-of.ts";
import { lastMessage, previewLine } from "./preview.ts";
import { assistantTimeLabel } from "./time-label.ts";

interface BotRowProps extends RowProps<AssistantRow> {
  bot: PersonalBot;
}

/** What the user should know of the conversation before anything else. */
function Badges({ chat, unread }: { chat: ChatRow; unread: number }) {
  const { t } = useTranslation();
  const { status, pinned } = chat;
  return (
    <span className="assistant-row-badges">
      {pinned && (
        <>
          <Icon name="pinFilled" />
          <span className="visually-hidden">{t("shell.pinned")}</span>
        </>
      )}
      {status === "waiting" && (
        <span className="waiting-dot">
          <span className="visually-hidden">{t("assistants.im.waitingDecision")}</span>
        </span>
      )}
      {status === "error" && <Icon name="alert" className="danger" />}
      {unread > 0 && status !== "waiting" && status !== "error" && (
        <span className="unread-count">
          {unread > 99 ? "99+" : unread}
          <span className="visually-hidden"> {t("sidebar.unread")}</span>
        </span>
      )}
    </span>
  );
}

/** An assistant, with what was said last. */
export function ActiveAssistantRow({ bot, ...props }: BotRowProps) {
  const { marks, tabIndex } = props;
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openChat } = useSidebarActions();
  const openMenu = useAssistantMenu();
  const now = useMinute();
  const { primaryChatId: chatId, name } = bot;
  const chat = useWorkspaceValue((snapshot) => chatOf(snapshot, chatId));
  const message = useWorkspaceValue(() => lastMessage(store.records.get(chatId)?.turns));
  const isSelected = useWorkspaceValue(({ selected }) => selected === chatId);

  const line = previewLine(bot, chat?.status, message);
  const isRead = !chat || isSelected || chat.status === "running";
  const unread = isRead ? 0 : store.assistants.readCounts.unreadCount(chat);
  const time = message?.at ?? (chat && chat.turnCount > 0 ? chat.updatedAt : undefined);
  const classes =
    (isSelected ? " selected" : "") +
    (unread > 0 ? " unread" : "") +
    (line?.tone ? ` ${line.tone}` : "");

  return (
    <button
      type="button"
      {...rowFrame(props)}
      className={`assistant-row${classes}${marks}`}
      aria-current={isSelected ? "page" : undefined}
      tabIndex={tabIndex}
      onClick={() => openChat(chatId)}
      onContextMenu={(event) => {
        event.preventDefault();
        openMenu(bot, event.currentTarget, { x: event.clientX, y: event.clientY });
      }}
    >
      <AssistantFace bot={bot} size={28} />
      <span
        className="assistant-row-name"
        dir="auto"
        data-cjk={hasCjkIdeographs(name) || undefined}
      >
        {name}
      </span>
      <span className="assistant-row-time">{assistantTimeLabel(time, t, new Date(now))}</span>
      {line && (
        <span className="assistant-row-preview">
          {line.icon && <Icon name={line.icon} />}
          <span dir="auto">{"key" in line.text ? t(line.text.key) : line.text.said}</span>
        </span>
      )}
      {chat && <Badges chat={chat} unread={unread} />}
    </button>
  );
}

/** An archived assistant, among what else is archived. */
export function ArchivedAssistantRow({ bot, ...props }: BotRowProps) {
  const { marks, tabIndex } = props;
  const { t } = useTranslation();
  const { openChat } = useSidebarActions();
  const openMenu = useAssistantMenu();
  const commands = useAssistantCommands();
  const { primaryChatId: chatId, name } = bot;
  const isSelected = useWorkspaceValue(({ selected }) => selected === chatId);

  const openAtPointer = (event: MouseEvent<HTMLElement>) => {
    const button = event.currentTarget.querySelector<HTMLElement>(".chat-row-menu");
    if (!button) return;
    event.preventDefault();
    openMenu(bot, button, { x: event.clientX, y: event.clientY });
  };
  return (
    <div
      {...rowFrame(props)}
      className={`chat-row archived-row archived-assistant${isSelected ? " selected" : ""}${marks}`}
      role="presentation"
      onContextMenu={openAtPointer}
    >
      <button
        type="button"
        className="chat-row-title"
        aria-current={isSelected ? "page" : undefined}
        tabIndex={tabIndex}
        onClick={() => openChat(chatId)}
      >
        <AssistantFace bot={bot} size={18} />
        <span dir="auto" data-cjk={hasCjkIdeographs(name) || undefined}>
          {name}
        </span>
      </button>
      <span className="sidebar-actions chat-row-actions">
        <IconButton
          icon="unarchive"
          label={t("chatMenu.unarchive")}
          tabIndex={tabIndex}
          onClick={() => void commands.unarchive(bot)}
        />
        {commands.canDelete(bot) && (
          <IconButton
            icon="trash"
            className="danger"
            label={t("chatMenu.delete")}
            tabIndex={tabIndex}
            onClick={() => commands.delete(bot)}
          />
        )}
        <IconButton
          icon="more"
          className="chat-row-menu"
          label={t("sidebar.chatActions", { title: name })}
          aria-haspopup="menu"
          aria-expanded="false"
          tabIndex={tabIndex}
          onClick={(event) => openMenu(bot, event.currentTarget)}
        />
      </span>
    </div>
  );
}

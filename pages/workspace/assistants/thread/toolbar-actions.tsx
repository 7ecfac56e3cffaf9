import { isChatActive } from "@zundra/protocol/chat-list";
import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useActiveAssistant, useAssistants } from "../../kit/assistants/assistants-context.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import type { MenuRow } from "../../kit/menus/menu-items.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useAssistantCommands } from "../assistant-commands.ts";
import { useAssistantConversation, useRemembered } from "./conversation-context.ts";

const badge = (count: number) => (count > 0 ? String(count) : undefined);

/** What can be done with the assistant whose conversation is open. */
function useConversationMenu(): (bot: PersonalBot) => readonly MenuRow[] {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { bots, openEditor } = useAssistants();
  const commands = useAssistantCommands();
  const { infoOpen, setInfoOpen } = useAssistantConversation();
  const { dutiesCount, memoryCount } = useRemembered();

  const lastRows = (bot: PersonalBot, disabled: boolean): MenuRow[] => {
    const isArchived = bot.status === "archived";
    // Somebody has to be there.
    if (!isArchived && bots.length < 2) return [];
    return [
      {
        label: t(isArchived ? "chatMenu.unarchive" : "chatMenu.archive"),
        icon: isArchived ? "unarchive" : "archive",
        action: () => void (isArchived ? commands.unarchive(bot) : commands.archive(bot)),
      },
      ...(commands.canDelete(bot)
        ? [
            {
              label: t("chatMenu.delete"),
              icon: "trash" as const,
              tone: "danger",
              disabled,
              action: () => commands.delete(bot),
            },
          ]
        : []),
    ];
  };

  return (bot) => {
    const { chat, chats } = store.getSnapshot();
    const row = chats.find(({ id }) => id === bot.primaryChatId) ?? chat;
    const isBusy = [row, chat].some((one) => one && isChatActive(one));
    return [
      {
        label: t("assistants.im.infoTitle"),
        icon: "info",
        checked: infoOpen,
        action: () => setInfoOpen(!infoOpen),
      },
      { label: t("settings.title"), icon: "pencil", action: () => openEditor(bot, "general") },
      {
        label: t(row?.pinned ? "shell.unpin" : "shell.pin"),
        icon: "pin",
        action: () => void store.chatList.togglePin(bot.primaryChatId),
      },
      { separator: true },
      {
        label: t("assistants.tasksTitle"),
        icon: "clock",
        badge: badge(dutiesCount),
        action: () => openEditor(bot, "automations"),
      },
      {
        label: t("mcp.connector.memory"),
        icon: "brain",
        badge: badge(memoryCount),
        action: () => openEditor(bot, "memory"),
      },
      {
        label: t("mates.channelsEntry"),
        icon: "message",
        action: () => store.ui.setUi({ settingsOpen: true, settingsTab: "mates" }),
      },
      ...(store.api?.chatExport
        ? [
            {
              label: t("export.menu"),
              icon: "download" as const,
              action: () => store.ui.setUi({ exportChatId: bot.primaryChatId }),
            },
          ]
        : []),
      { separator: true },
      {
        label: t("assistants.clearConversation"),
        icon: "refresh",
        disabled: isBusy,
        action: () => commands.clear(bot, () => setInfoOpen(false)),
      },
      ...lastRows(bot, isBusy),
    ];
  };
}

export function AssistantToolbarActions() {
  const { t } = useTranslation();
  const assistant = useActiveAssistant();
  const { openMenu } = useMenuHost();
  const { searchOpen, setSearchOpen } = useAssistantConversation();
  const menuOf = useConversationMenu();
  if (!assistant) return null;
  return (
    <>
      <IconButton
        icon="search"
        label={t("assistants.im.searchChat")}
        aria-pressed={searchOpen}
        onClick={() => setSearchOpen(!searchOpen)}
      />
      <IconButton
        icon="more"
        label={t("chatMenu.more")}
        aria-haspopup="menu"
        aria-expanded="false"
        onClick={({ currentTarget }) => openMenu(currentTarget, menuOf(assistant.bot), false, true)}
      />
    </>
  );
}

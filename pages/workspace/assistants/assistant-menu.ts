import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { isChatActive } from "@zundra/protocol/chat-list";
import { useMemo } from "react";
import {
  useAssistants,
  usePersonalBotsApi,
  useSignedInUid,
} from "../kit/assistants/assistants-context.ts";
import type { MenuPoint, MenuRow } from "../kit/menus/menu-items.ts";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { useAssistantCommands } from "./assistant-commands.ts";
import { dutyMemoryCounts, warmDutyMemory } from "./duty-memory.ts";

const badgeOf = (count: number | undefined) => (count ? { badge: String(count) } : undefined);

/** What can be done with an assistant, wherever its menu opens. */
export function useAssistantRows() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const uid = useSignedInUid();
  const commands = useAssistantCommands();
  const { bots, openEditor } = useAssistants();

  return useMemo(() => {
    const deleteRows = (bot: PersonalBot, disabled = false): MenuRow[] =>
      commands.canDelete(bot)
        ? [
            {
              id: "assistant:delete",
              label: t("chatMenu.delete"),
              icon: "trash",
              tone: "danger",
              disabled,
              action: () => commands.delete(bot),
            },
          ]
        : [];
    const archiveRow = (bot: PersonalBot): MenuRow =>
      bot.status === "archived"
        ? {
            id: "assistant:unarchive",
            label: t("chatMenu.unarchive"),
            icon: "unarchive",
            action: () => void commands.unarchive(bot),
          }
        : {
            id: "assistant:archive",
            label: t("chatMenu.archive"),
            icon: "archive",
            action: () => void commands.archive(bot),
          };
    const rowsOf = (bot: PersonalBot, onClear?: () => void): MenuRow[] => {
      const { primaryChatId: chatId } = bot;
      const { chats, chat: open } = store.getSnapshot();
      const known = [...chats, open].filter((chat) => chat?.id === chatId);
      const isBusy = known.some((chat) => chat && isChatActive(chat));
      const counts = dutyMemoryCounts(uid, bot.id);
      return [
        {
          id: "assistant:settings",
          label: t("settings.title"),
          icon: "pencil",
          action: () => openEditor(bot),
        },
        {
          id: "assistant:pin",
          label: t(known[0]?.pinned ? "shell.unpin" : "shell.pin"),
          icon: "pin",
          action: () => void store.chatList.togglePin(chatId).catch(() => undefined),
        },
        { separator: true },
        {
          id: "assistant:automations",
          label: t("assistants.tasksTitle"),
          icon: "clock",
          ...badgeOf(counts?.duties),
          action: () => openEditor(bot, "automations"),
        },
        {
          id: "assistant:memory",
          label: t("mcp.connector.memory"),
          icon: "brain",
          ...badgeOf(counts?.memories),
          action: () => openEditor(bot, "memory"),
        },
        {
          id: "assistant:channels",
          label: t("mates.channelsEntry"),
          icon: "message",
          action: () => store.ui.setUi({ settingsOpen: true, settingsTab: "mates" }),
        },
        ...(store.api?.chatExport?.save
          ? [
              {
                id: "assistant:export",
                label: t("export.menu"),
                icon: "download",
                action: () => store.ui.setUi({ exportChatId: chatId }),
              } as const,
            ]
          : []),
        { separator: true },
        {
          id: "assistant:clear",
          label: t("assistants.clearConversation"),
          icon: "refresh",
          disabled: isBusy,
          action: () => commands.clear(bot, onClear),
        },
        // Somebody has to be there.
        ...(bot.status === "archived" || bots.length > 1
          ? [archiveRow(bot), ...deleteRows(bot, isBusy)]
          : []),
      ];
    };
    const archivedRowsOf = (bot: PersonalBot): MenuRow[] => {
      const last = deleteRows(bot);
      return [archiveRow(bot), ...(last.length > 0 ? [{ separator: true } as const] : []), ...last];
    };
    return { rowsOf, archivedRowsOf };
  }, [store, t, uid, commands, bots, openEditor]);
}

/** Opens the menu of an assistant's row. */
export function useAssistantMenu() {
  const { openMenu } = useMenuHost();
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const { rowsOf, archivedRowsOf } = useAssistantRows();
  return (bot: PersonalBot, anchor: HTMLElement, point?: MenuPoint): void => {
    void warmDutyMemory(api, uid, bot.id);
    const rows = () => (bot.status === "archived" ? archivedRowsOf(bot) : rowsOf(bot));
    openMenu(anchor, rows, false, true, point);
  };
}

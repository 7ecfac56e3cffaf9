import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { isChatActive } from "@zundra/protocol/chat-list";
import { useMemo } from "react";
import {
  useAssistants,
  usePersonalBotsApi,
  useSignedInUid,
} from "../../kit/assistants/assistants-context.ts";
import type { MenuPoint, MenuRow } from "../../kit/menus/menu-items.ts";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useAssistantCommands } from "../assistant-commands.ts";
import { dutyMemoryCounts, warmDutyMemory } from "../duty-memory.ts";

const badgeOf = (count: number | undefined) => (count ? { badge: String(count) } : undefined);

/** Opens the menu of an assistant's row. */
export function useAssistantMenu() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const commands = useAssistantCommands();
  const { bots, openEditor } = useAssistants();

  return useMemo(() => {
    const remove = (bot: PersonalBot, disabled = false): MenuRow[] =>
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
    const archivedRows = (bot: PersonalBot): MenuRow[] => {
      const last = remove(bot);
      return [
        {
          id: "assistant:unarchive",
          label: t("chatMenu.unarchive"),
          icon: "unarchive",
          action: () => void commands.unarchive(bot),
        },
        ...(last.length > 0 ? [{ separator: true } as const] : []),
        ...last,
      ];
    };
    const activeRows = (bot: PersonalBot): MenuRow[] => {
      const { primaryChatId: chatId } = bot;
      const chat = store.getSnapshot().chats.find(({ id }) => id === chatId);
      const isBusy = chat !== undefined && isChatActive(chat);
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
          label: t(chat?.pinned ? "shell.unpin" : "shell.pin"),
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
          action: () => commands.clear(bot),
        },
        ...(bots.length > 1
          ? [
              {
                id: "assistant:archive",
                label: t("chatMenu.archive"),
                icon: "archive",
                action: () => void commands.archive(bot),
              } as const,
              ...remove(bot, isBusy),
            ]
          : []),
      ];
    };

    return (bot: PersonalBot, anchor: HTMLElement, point?: MenuPoint): void => {
      void warmDutyMemory(api, uid, bot.id);
      const rows = bot.status === "archived" ? archivedRows : activeRows;
      openMenu(anchor, () => rows(bot), false, true, point);
    };
  }, [store, t, openMenu, api, uid, commands, bots, openEditor]);
}

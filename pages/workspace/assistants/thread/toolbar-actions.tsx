import type { MenuRow } from "../../kit/menus/menu-items.ts";
import { useActiveAssistant } from "../../kit/assistants/assistants-context.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { useMenuHost } from "../../kit/menus/menu-host.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useAssistantRows } from "../assistant-menu.ts";
import { useAssistantConversation } from "./conversation-context.ts";

export function AssistantToolbarActions() {
  const { t } = useTranslation();
  const assistant = useActiveAssistant();
  const { openMenu } = useMenuHost();
  const { searchOpen, setSearchOpen, infoOpen, setInfoOpen } = useAssistantConversation();
  const { rowsOf } = useAssistantRows();
  if (!assistant) return null;
  const rows = (): MenuRow[] => [
    {
      id: "assistant:info",
      label: t("assistants.im.infoTitle"),
      icon: "info",
      checked: infoOpen,
      action: () => setInfoOpen(!infoOpen),
    },
    ...rowsOf(assistant.bot, () => setInfoOpen(false)),
  ];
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
        onClick={({ currentTarget }) => openMenu(currentTarget, rows, false, true)}
      />
    </>
  );
}

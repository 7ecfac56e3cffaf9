import type { MouseEvent } from "react";
import { useMenuHost } from "../../../kit/menus/menu-host.tsx";
import type { MenuRow } from "../../../kit/menus/menu-items.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useRemembered, useThreadActions } from "../conversation-context.ts";
import { isUndelivered, type ThreadMessage } from "./message-actions.tsx";
import { assistantQuote } from "./message-texts.ts";

/** The context menu of a message. What is selected counts in place of the whole. */
export function useAssistantMessageMenu(): (event: MouseEvent, message: ThreadMessage) => void {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { openMenu } = useMenuHost();
  const { startQuoteReply } = useThreadActions();
  const { canRemember, rememberText } = useRemembered();

  const rowsOf = ({ turn, role, authorName, copyText }: ThreadMessage, selection: string) => {
    const text = selection || copyText;
    const rows: MenuRow[] = [
      {
        label: t(selection ? "assistants.im.quoteSelection" : "assistants.im.reply"),
        icon: "reply",
        action: () => startQuoteReply(assistantQuote(turn, role, authorName, selection)),
      },
    ];
    if (copyText) {
      rows.push({
        label: t("common.copy"),
        icon: "copy",
        action: () => void navigator.clipboard.writeText(text).catch(() => undefined),
      });
    }
    if (role === "assistant") {
      rows.push({
        label: t(turn.pinned ? "assistants.im.unpin" : "assistants.im.pin"),
        icon: "pin",
        action: () => void store.turns.pinTurn(turn.id, !turn.pinned),
      });
      if (!canRemember || !copyText) return rows;
      const remember = () => rememberText(turn.id, text, { isSelection: selection !== "" });
      const label = t("assistants.im.remember");
      rows.push({ separator: true }, { label, icon: "brain", action: remember });
    } else if (isUndelivered(turn)) {
      const resend = () => void store.sending.resendAssistantTurn(turn.id);
      const label = t("assistants.im.resend");
      rows.push({ separator: true }, { label, icon: "refresh", action: resend });
    }
    return rows;
  };

  return (event, message) => {
    const { target, currentTarget, clientX: x, clientY: y } = event;
    const isOwn = target instanceof Element && target.closest("a, input, textarea, button");
    if (isOwn || !(currentTarget instanceof HTMLElement)) return;
    event.preventDefault();
    const selection = getSelection()?.toString().trim() ?? "";
    openMenu(currentTarget, rowsOf(message, selection), false, false, { x, y });
  };
}

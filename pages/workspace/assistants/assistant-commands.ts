import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { useMemo } from "react";
import { useAssistants, usePersonalBotsApi } from "../kit/assistants/assistants-context.ts";
import { useMenuHost } from "../kit/menus/menu-host.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

/** Is told what failed, after everything is again as it was. */
type TellFailure = (error: unknown) => void;

/**
 * What is done with an assistant as a whole, from whichever menu. It shows at once, and is taken back
 * when the service refuses.
 */
export function useAssistantCommands() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { dialog } = useMenuHost();
  const api = usePersonalBotsApi();
  const { upsertBotOptimistic: show, removeBotOptimistic: hide } = useAssistants();

  return useMemo(() => {
    const leave = ({ primaryChatId }: PersonalBot) => {
      if (store.getSnapshot().selected === primaryChatId) store.chats.newChat();
    };
    /** For the account that is there now: what comes later for another one is dropped. */
    const settle = async (
      work: () => Promise<unknown>,
      undo: () => void,
      tellFailure: TellFailure = store.notices.notifyError,
    ) => {
      const uidNow = () => store.getSnapshot().identity.user?.uid;
      const uid = uidNow();
      try {
        await work();
        if (uidNow() === uid) await store.chatList.refreshList().catch(() => undefined);
      } catch (error) {
        if (uidNow() !== uid) return;
        undo();
        tellFailure(error);
      }
    };
    const setStatus = (bot: PersonalBot, status: PersonalBot["status"], tell?: TellFailure) => {
      show({ ...bot, status });
      if (status === "archived") leave(bot);
      const save = async () => {
        const saved = await api?.save?.({ status }, bot);
        if (saved) show(saved);
      };
      return settle(save, () => show(bot), tell);
    };

    return {
      /** The service keeps the chief of staff for good. */
      canDelete: ({ roleKind }: PersonalBot) =>
        api?.remove !== undefined && roleKind !== "chief-of-staff",
      archive: (bot: PersonalBot, tellFailure?: TellFailure) =>
        setStatus(bot, "archived", tellFailure),
      unarchive: (bot: PersonalBot, tellFailure?: TellFailure) =>
        setStatus(bot, "active", tellFailure),
      /** Asks first. */
      delete: (bot: PersonalBot) =>
        dialog({
          title: t("chatMenu.delete"),
          message: bot.name,
          confirm: t("chatMenu.delete"),
          danger: true,
          submit: () => {
            hide(bot.id);
            leave(bot);
            void settle(
              async () => api?.remove?.(bot.id),
              () => show(bot),
            );
          },
        }),
      /** Asks first. Memories and automations stay. */
      clear: (bot: PersonalBot, onClear?: () => void) =>
        dialog({
          title: t("assistants.clearConversation"),
          message: t("assistants.clearKeepsMemory"),
          confirm: t("assistants.clearConversation"),
          tone: "warning",
          submit: () => {
            const undo = store.chats.clearChatOptimistic(bot.primaryChatId);
            onClear?.();
            void settle(async () => api?.clearConversation?.(bot.id), undo);
          },
        }),
    };
  }, [store, t, dialog, api, show, hide]);
}

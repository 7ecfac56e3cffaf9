import { AssistantCircleAvatar } from "../../kit/assistants/circle-avatar.tsx";
import { useActiveAssistant, useAssistants } from "../../kit/assistants/assistants-context.ts";
import { hasCjkIdeographs } from "../../kit/menus/menu-items.ts";
import { useTranslation } from "../../store/language.tsx";
import { useAssistantConversation } from "./conversation-context.ts";

/** Whose conversation it is, and what they do. Opens what else there is to know of them. */
export function AssistantHeaderContact() {
  const { t } = useTranslation();
  const assistant = useActiveAssistant();
  const { avatars } = useAssistants();
  const { infoOpen, setInfoOpen, liveStatus } = useAssistantConversation();
  if (!assistant) return null;
  const { bot, avatar } = assistant;
  return (
    <h1 className="assistant-heading">
      <button
        type="button"
        className="assistant-contact"
        aria-expanded={infoOpen}
        data-tooltip={t("assistants.im.infoTitle")}
        onClick={() => setInfoOpen(!infoOpen)}
      >
        <AssistantCircleAvatar
          bot={bot}
          avatar={avatar}
          size={24}
          pending={bot.avatar === "custom" && !avatars[bot.id]}
        />
        <span
          className="toolbar-title"
          dir="auto"
          data-cjk={hasCjkIdeographs(bot.name) || undefined}
        >
          {bot.name}
        </span>
        {liveStatus && (
          <span className="assistant-status" data-tone={liveStatus.tone}>
            {t(liveStatus.label)}
          </span>
        )}
      </button>
    </h1>
  );
}

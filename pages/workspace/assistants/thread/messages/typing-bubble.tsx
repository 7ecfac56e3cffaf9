import { useTranslation } from "../../../store/language.tsx";
import { useAssistantConversation } from "../conversation-context.ts";

/** Three dots, and what the assistant does meanwhile. */
export function AssistantTypingBubble({ retryText }: { retryText?: string | undefined }) {
  const { t } = useTranslation();
  const { liveStatus } = useAssistantConversation();
  return (
    <output className="im-typing">
      <span className="im-dots" aria-hidden="true">
        <i />
        <i />
        <i />
      </span>
      <span>{retryText ?? t(liveStatus?.label ?? "assistants.im.typing")}</span>
    </output>
  );
}

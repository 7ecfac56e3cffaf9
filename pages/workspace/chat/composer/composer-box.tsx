import { useAssistantThread } from "../../kit/assistants/thread-context.ts";
import { useTranslation } from "../../store/language.tsx";
import { AttachmentTray } from "./attachments/attachment-tray.tsx";
import { useAttaching } from "./attachments/use-attaching.ts";
import { ComposerTools } from "./composer-tools.tsx";
import { ModeRow } from "./mode-row.tsx";
import { PromptField } from "./prompt/prompt.tsx";
import { MessageQueue } from "./queue/message-queue.tsx";
import { WakeQueue } from "./queue/wake-queue.tsx";

/** The frame of the user's words: those that wait, and those being written. */
export function ComposerBox() {
  const { t } = useTranslation();
  const thread = useAssistantThread();
  const { isOver, paste } = useAttaching();
  return (
    <div className="composer-box" data-drop={isOver || undefined}>
      {!thread && <MessageQueue />}
      <WakeQueue />
      {thread ? <thread.AssistantReplyBanner /> : <ModeRow />}
      <AttachmentTray />
      <PromptField
        onPaste={({ clipboardData, nativeEvent }) => paste(clipboardData, nativeEvent)}
      />
      {thread ? <thread.AssistantComposerTools /> : <ComposerTools />}
      {isOver && <div className="drop-hint">{t("composer.dropHint")}</div>}
    </div>
  );
}

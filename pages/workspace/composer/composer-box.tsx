import { WakeQueue } from "../devices/wake-queue.tsx";
import { useTranslation } from "../store/language.tsx";
import { AttachmentTray } from "./attachments/attachment-tray.tsx";
import { useAttaching } from "./attachments/use-attaching.ts";
import { ComposerTools } from "./composer-tools.tsx";
import { ModeRow } from "./mode-row.tsx";
import { PromptField } from "./prompt.tsx";
import { MessageQueue } from "./queue/message-queue.tsx";

/** The frame of the user's words: those that wait, and those being written. */
export function ComposerBox() {
  const { t } = useTranslation();
  const { isOver, paste } = useAttaching();
  return (
    <div className="composer-box" data-drop={isOver || undefined}>
      <MessageQueue />
      <WakeQueue />
      <ModeRow />
      <AttachmentTray />
      <PromptField
        onPaste={({ clipboardData, nativeEvent }) => paste(clipboardData, nativeEvent)}
      />
      <ComposerTools />
      {isOver && <div className="drop-hint">{t("composer.dropHint")}</div>}
    </div>
  );
}

import type { QueuedMessage } from "@zundra/protocol/records/queue";
import { useState } from "react";
import { MessageAttachments } from "../../../chat/conversation/message/message-attachments.tsx";
import { MessageText } from "../../../chat/conversation/message/user-message.tsx";
import { splitMentionAttachments } from "../../../chat/mentions/mention-tokens.ts";
import { useAccountProfile } from "../../../kit/account/account-profile.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { formatClockTime } from "../../../kit/time/turn-time.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { AssistantQuoteBlock } from "../replies/quote.tsx";

/** What the assistant gets as soon as it is free. */
export function AssistantQueuedMessages() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const queue = useWorkspaceValue(({ queueState }) => queueState);
  const [cancelled, setCancelled] = useState<ReadonlySet<string>>(new Set());
  const { remove, resume } = store.api?.messageQueue ?? {};
  const waiting = queue?.items.filter(
    ({ id, status }) => status !== "sending" && !cancelled.has(id),
  );
  if (!queue || !waiting || waiting.length === 0) return null;

  const cancel = async (id: string) => {
    setCancelled((before) => new Set([...before, id]));
    try {
      await remove?.(id);
    } catch (error) {
      setCancelled((before) => new Set([...before].filter((other) => other !== id)));
      store.notices.notifyError(error);
    }
  };
  return (
    <div className="im-queue" aria-live="polite">
      {waiting.map((message) => (
        <QueuedRow
          key={message.id}
          message={message}
          onCancel={remove && (() => void cancel(message.id))}
        />
      ))}
      {queue.paused && resume && (
        <footer className="im-foot">
          <span>{t("queue.paused")}</span>
          <button
            type="button"
            className="im-cancel"
            onClick={() => void resume(queue.chatId).catch(store.notices.notifyError)}
          >
            {t("queue.resume")}
          </button>
        </footer>
      )}
    </div>
  );
}

interface QueuedRowProps {
  message: QueuedMessage;
  onCancel: (() => void) | undefined;
}

function QueuedRow({ message, onCancel }: QueuedRowProps) {
  const { t } = useTranslation();
  const { name } = useAccountProfile();
  const { id, chatId, attachments, replyTo, createdAt } = message;
  const text = message.displayText || message.text;
  const { standalone } = splitMentionAttachments(text, attachments);
  return (
    <div className="im-row is-user is-queued">
      <span className="visually-hidden">{`${name}, ${t("assistants.im.you")}`}</span>
      <div className="im-said">
        <MessageAttachments attachments={standalone} chatId={chatId} />
        <MessageText
          text={text}
          item={{ id, type: "userMessage", attachments }}
          before={replyTo && <AssistantQuoteBlock quote={replyTo} />}
        />
      </div>
      <footer className="im-foot">
        <time dateTime={createdAt}>{formatClockTime(createdAt)}</time>
        <span>{t("assistants.im.queued")}</span>
        <Icon name="clock" />
        {onCancel && (
          <button type="button" className="im-cancel" onClick={onCancel}>
            {t("assistants.im.cancelQueued")}
          </button>
        )}
      </footer>
    </div>
  );
}

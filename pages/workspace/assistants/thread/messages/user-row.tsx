import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useChatFacts } from "../../../chat/conversation/chat-facts.ts";
import { MessageAttachments } from "../../../chat/conversation/message/message-attachments.tsx";
import { MessageText } from "../../../chat/conversation/message/user-message.tsx";
import type { TurnContent } from "../../../chat/conversation/turn/turn-items.ts";
import { messageTextOf } from "../../../chat/conversation/turn/turn-items.ts";
import { splitMentionAttachments } from "../../../chat/mentions/mention-tokens.ts";
import { useAccountProfile } from "../../../kit/account/account-profile.ts";
import { DoubleCheckGlyph, Icon } from "../../../kit/icons/icon.tsx";
import { formatClockTime, formatTurnTime } from "../../../kit/time/turn-time.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useThreadActions } from "../conversation-context.ts";
import { AssistantQuoteBlock } from "../replies/quote.tsx";
import { useSwipeReply } from "../replies/use-swipe-reply.ts";
import { AssistantHoverBar, isUndelivered, type ThreadMessage } from "./message-actions.tsx";
import { assistantQuote } from "./message-texts.ts";
import { useAssistantMessageMenu } from "./use-message-menu.ts";

interface UserRowProps {
  turn: TurnRecord;
  content: TurnContent;
  chatId: string;
}

/** What the user said, and how far it has come. */
export function UserRow({ turn, content, chatId }: UserRowProps) {
  const { t } = useTranslation();
  const { name } = useAccountProfile();
  const { isReadOnly } = useChatFacts();
  const { startQuoteReply } = useThreadActions();
  const openMenu = useAssistantMessageMenu();
  const message: ThreadMessage = {
    turn,
    role: "user",
    authorName: name,
    copyText: content.userMessages.map(messageTextOf).filter(Boolean).join("\n\n"),
  };
  const swipe = useSwipeReply(() => startQuoteReply(assistantQuote(turn, "user", name)));
  const time = formatTurnTime(turn.startedAt);
  return (
    <div
      className="im-row is-user"
      data-im-turn-id={turn.id}
      data-im-role="user"
      onContextMenu={(event) => openMenu(event, message)}
      {...(!isReadOnly && swipe)}
    >
      <span className="visually-hidden">{`${name}, ${t("assistants.im.you")}`}</span>
      {content.userMessages.map((item, index) => {
        const text = messageTextOf(item);
        const { standalone } = splitMentionAttachments(text, item.attachments);
        const quote = index === 0 && turn.replyTo && <AssistantQuoteBlock quote={turn.replyTo} />;
        return (
          // oxlint-disable-next-line react/no-array-index-key -- its id changes once it has arrived
          <div key={index} className="im-said">
            <MessageAttachments attachments={standalone} chatId={chatId} />
            {(text || quote) && <MessageText text={text} item={item} before={quote} />}
          </div>
        );
      })}
      <footer className="im-foot">
        {!isReadOnly && <AssistantHoverBar {...message} />}
        {turn.pinned && content.steps.length === 0 && <Icon name="pin" />}
        <time dateTime={time?.dateTime} data-tooltip={time?.full}>
          {formatClockTime(turn.startedAt)}
        </time>
        <DeliveryMark turn={turn} hasAnswer={content.steps.length > 0} />
      </footer>
    </div>
  );
}

/** How far the message has come. What the assistant has begun to answer has arrived. */
function DeliveryMark({ turn, hasAnswer }: { turn: TurnRecord; hasAnswer: boolean }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { isReadOnly } = useChatFacts();
  const { id, status } = turn;
  if (status === "starting" || status === "queued") return <Icon name="clock" />;
  if (isUndelivered(turn) && !hasAnswer) {
    return (
      <button
        type="button"
        className="im-resend"
        disabled={isReadOnly}
        onClick={() => void store.sending.resendAssistantTurn(id)}
      >
        <Icon name="alert" />
        {t("assistants.im.sendFailed")}
      </button>
    );
  }
  return status === "completed" || hasAnswer ? <DoubleCheckGlyph /> : <Icon name="check" />;
}

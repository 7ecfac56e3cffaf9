import type { TurnRecord } from "@zundra/protocol/records/turn";
import { useMemo } from "react";
import { useChatFacts } from "../../../chat/conversation/chat-facts.ts";
import { TurnErrorBanner } from "../../../chat/conversation/items/turn-error-banner.tsx";
import { TurnDuration } from "../../../chat/conversation/turn/response-header.tsx";
import type { TurnAnswer } from "../../../chat/conversation/turn/turn-answer.tsx";
import { TurnAnswerView } from "../../../chat/conversation/turn/turn-answer.tsx";
import { isTurnRunning } from "../../../chat/conversation/turn/turn-items.ts";
import { retryText, TurnStatus } from "../../../chat/conversation/turn/turn-status.tsx";
import { formatClockTime, formatTurnTime } from "../../../kit/time/turn-time.ts";
import { DeviceQueueCard } from "../../../chat/conversation/turn/device-queue-card.tsx";
import { useActiveAssistant, useAssistants } from "../../../kit/assistants/assistants-context.ts";
import { AssistantCircleAvatar } from "../../../kit/assistants/circle-avatar.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { isOfflineCode } from "../../../store/sending/waking.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { answerTextOf } from "../../../content/turn-text.ts";
import { useThreadActions } from "../conversation-context.ts";
import { AssistantHoverBar, type ThreadMessage } from "./message-actions.tsx";
import { assistantQuote } from "./message-texts.ts";
import { AssistantQuickReplies } from "../replies/quick-reply-chips.tsx";
import { assistantQuickReplies } from "../replies/quick-replies.ts";
import { AssistantTypingBubble } from "./typing-bubble.tsx";
import { useAssistantMessageMenu } from "./use-message-menu.ts";
import { useSwipeReply } from "../replies/use-swipe-reply.ts";
import { useThreadName } from "../use-thread-name.ts";

interface AssistantRowProps {
  turn: TurnRecord;
  answer: TurnAnswer;
  isLast: boolean;
}

/** The face of whoever answers; runs in the background have none. */
function Face() {
  const assistant = useActiveAssistant();
  const { avatars } = useAssistants();
  if (!assistant) return <Icon name="bot" className="assistant-circle" />;
  const { bot, avatar } = assistant;
  const isPending = bot.avatar === "custom" && !avatars[bot.id];
  return <AssistantCircleAvatar bot={bot} avatar={avatar} size={28} pending={isPending} />;
}

/** What the assistant answers, or that it is about to. */
export function AssistantRow({ turn, answer, isLast }: AssistantRowProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { id: chatId, isBusy, isWaiting, isReadOnly } = useChatFacts();
  const authorName = useThreadName();
  const { startQuoteReply } = useThreadActions();
  const openMenu = useAssistantMessageMenu();
  const swipe = useSwipeReply(() => startQuoteReply(assistantQuote(turn, "assistant", authorName)));
  const { content, pieces, stepCount, isOpen, toggle } = answer;

  const isRunning = isTurnRunning(turn);
  // While it works one reads what it does, not each of its steps.
  const shown = useMemo(
    () => (isRunning ? { ...answer, pieces: pieces.filter(({ kind }) => kind === "own") } : answer),
    [answer, pieces, isRunning],
  );
  const error = turn.error && !isOfflineCode(turn.error) ? turn.error : undefined;
  const canRetry = !isBusy && !isReadOnly && content.userMessages.length > 0;
  const text = isRunning ? "" : answerTextOf(turn);
  const message: ThreadMessage = { turn, role: "assistant", authorName, copyText: text };
  const time = isRunning ? undefined : formatTurnTime(turn.completedAt ?? turn.startedAt);
  return (
    <div
      className="im-row is-assistant"
      data-im-turn-id={turn.id}
      data-im-role="assistant"
      onContextMenu={(event) => openMenu(event, message)}
      {...(!isReadOnly && swipe)}
    >
      <Face />
      <header>
        <span className="agent-name" dir="auto">
          {authorName}
        </span>
        {time && (
          <time className="message-time" dateTime={time.dateTime} data-tooltip={time.full}>
            {formatClockTime(time.dateTime)}
          </time>
        )}
        {turn.pinned && <Icon name="pin" />}
        {stepCount > 0 && (
          <TurnDuration turn={turn} stepCount={stepCount} isOpen={isOpen} onToggle={toggle} />
        )}
      </header>
      <div className="im-answer">
        <TurnAnswerView answer={shown} />
        {error && (
          <TurnErrorBanner
            detail={error}
            onRetry={canRetry ? () => void store.sending.resendAssistantTurn(turn.id) : undefined}
          />
        )}
        {!isRunning && <DeviceQueueCard turn={turn} chatId={chatId} />}
        {isRunning && isWaiting && <TurnStatus turn={turn} />}
        {isRunning && !isWaiting && (
          <AssistantTypingBubble retryText={turn.retry && retryText(turn.retry, t)} />
        )}
      </div>
      {!isRunning && (
        <footer>
          <Reactions turn={turn} />
          {isLast && !isBusy && !isReadOnly && turn.status === "completed" && (
            <AssistantQuickReplies suggestions={assistantQuickReplies(text)} />
          )}
          {!isReadOnly && <AssistantHoverBar {...message} />}
        </footer>
      )}
    </div>
  );
}

function Reactions({ turn: { id, reactions = [] } }: { turn: TurnRecord }) {
  const { store } = useWorkspace();
  const { isReadOnly } = useChatFacts();
  if (reactions.length === 0) return null;
  return (
    <div className="im-reactions">
      {reactions.map(({ emoji, by }) => (
        <button
          key={`${by} ${emoji}`}
          type="button"
          className={by === "user" ? "is-mine" : ""}
          aria-pressed={by === "user"}
          disabled={isReadOnly}
          onClick={() => void store.turns.reactTurn(id, emoji)}
        >
          {emoji}
        </button>
      ))}
    </div>
  );
}

import type { TurnRecord } from "@zundra/protocol/records/turn";
import { memo, useMemo } from "react";
import { useChatFacts } from "../../../chat/conversation/chat-facts.ts";
import { useTurnAnswer } from "../../../chat/conversation/turn/turn-answer.tsx";
import { TurnFactsContext, useFactsOfTurn } from "../../../chat/conversation/turn/turn-facts.ts";
import { isTurnRunning } from "../../../chat/conversation/turn/turn-items.ts";
import { DisclosureContext } from "../../../content/disclosure.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useAssistantConversation } from "../conversation-context.ts";
import { AssistantRow } from "./assistant-row.tsx";
import { assistantDayLabel, isNewDay } from "./day-label.ts";
import { UserRow } from "./user-row.tsx";
import "./thread.css";

interface AssistantTurnProps {
  turn: TurnRecord;
  isLast: boolean;
  /** When the turn before it began. */
  earlier: string | undefined;
}

/** A message to an assistant and its answer, as two rows of a messenger. */
export const AssistantTurn = memo(function AssistantTurn({
  turn,
  isLast,
  earlier,
}: AssistantTurnProps) {
  const { t } = useTranslation();
  const { highlightedTurnId, activeSearchTurnId, searchMatches } = useAssistantConversation();
  const { id, startedAt } = turn;
  const isHighlighted = highlightedTurnId === id || activeSearchTurnId === id;
  const classes = [
    "turn is-assistant-im-turn",
    isLast && "is-last-turn",
    isHighlighted && "is-im-highlight",
    searchMatches.has(id) && "is-im-search-match",
  ];
  return (
    <>
      {isNewDay(startedAt, earlier) && (
        <div className="im-day">{assistantDayLabel(startedAt, t)}</div>
      )}
      <article className={classes.filter(Boolean).join(" ")} data-turn={id}>
        <TurnRows turn={turn} isLast={isLast} />
      </article>
    </>
  );
});

const TurnRows = memo(function TurnRows({ turn, isLast }: Omit<AssistantTurnProps, "earlier">) {
  const { id: chatId } = useChatFacts();
  const facts = useFactsOfTurn(turn);
  const scope = useMemo(
    () => ({ key: `${chatId}:${turn.id}`, expand: () => {} }),
    [chatId, turn.id],
  );
  return (
    <TurnFactsContext value={facts}>
      <DisclosureContext value={scope}>
        <Rows turn={turn} isLast={isLast} chatId={chatId} />
      </DisclosureContext>
    </TurnFactsContext>
  );
});

function Rows({ turn, isLast, chatId }: Omit<AssistantTurnProps, "earlier"> & { chatId: string }) {
  const answer = useTurnAnswer(turn);
  const { content } = answer;
  const hasAnswer = content.steps.length > 0 || Boolean(turn.error);
  return (
    <>
      {(content.userMessages.length > 0 || turn.replyTo) && (
        <UserRow turn={turn} content={content} chatId={chatId} />
      )}
      {(hasAnswer || isTurnRunning(turn)) && (
        <AssistantRow turn={turn} answer={answer} isLast={isLast} />
      )}
    </>
  );
}

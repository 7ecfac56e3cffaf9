import type { TurnRecord } from "@zundra/protocol/records/turn";
import { memo, useMemo } from "react";
import { Icon } from "../../../kit/icons/icon.tsx";
import { DeviceQueueCard } from "./device-queue-card.tsx";
import { isOfflineCode } from "../../../store/sending/waking.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { DisclosureContext } from "../../../content/disclosure.ts";
import { unlessLocked, useChatFacts } from "../chat-facts.ts";
import { TurnErrorBanner } from "../items/turn-error-banner.tsx";
import { UserMessage } from "../message/user-message.tsx";
import type { MessageEditing } from "../message/message-editing.ts";
import { ResponseHeader } from "./response-header.tsx";
import { TurnFactsContext, useFactsOfTurn } from "./turn-facts.ts";
import { TurnFooter } from "./turn-footer.tsx";
import { TurnAnswerView, useTurnAnswer } from "./turn-answer.tsx";
import { isTurnRunning, turnContentOf } from "./turn-items.ts";
import { QueuedNotice, TurnStatus } from "./turn-status.tsx";

interface TurnViewProps {
  turn: TurnRecord;
  isLast: boolean;
  /** How many files this turn and those after it changed. */
  changedFiles: number;
  editing: MessageEditing;
  /** Which of its messages is being edited. */
  editedMessage: number | undefined;
}

/** What the user said, and what came of it. */
export const TurnView = memo(function TurnView(props: TurnViewProps) {
  const { turn, isLast } = props;
  const chat = useChatFacts();
  const facts = useFactsOfTurn(turn);
  const scope = useMemo(
    () => ({ key: `${chat.id}:${turn.id}`, expand: () => {} }),
    [chat.id, turn.id],
  );
  return (
    <article className={isLast ? "turn is-last-turn" : "turn"} data-turn={turn.id}>
      <TurnFactsContext value={facts}>
        <DisclosureContext value={scope}>
          <TurnContents {...props} />
        </DisclosureContext>
      </TurnFactsContext>
    </article>
  );
});

function TurnContents({ turn, isLast, changedFiles, editing, editedMessage }: TurnViewProps) {
  const chat = useChatFacts();
  const content = turnContentOf(turn, chat.id);
  return (
    <>
      {content.userMessages.map((item, index) => (
        <UserMessage
          // oxlint-disable-next-line react/no-array-index-key -- its id changes once it has arrived
          key={index}
          item={item}
          turnId={turn.id}
          index={index}
          sentAt={index === 0 ? turn.startedAt : undefined}
          changedFiles={changedFiles}
          editing={editing}
          isEdited={editedMessage === index}
        />
      ))}
      {turn.status === "queued" ? (
        <QueuedNotice />
      ) : (
        <Response turn={turn} isLast={isLast} changedFiles={changedFiles} />
      )}
    </>
  );
}

function Response({
  turn,
  isLast,
  changedFiles,
}: Pick<TurnViewProps, "turn" | "isLast" | "changedFiles">) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const chat = useChatFacts();
  const isRunning = isTurnRunning(turn);
  const answer = useTurnAnswer(turn);
  const { content, media, stepCount, isOpen, toggle } = answer;

  // A device that is away is told by a card of its own.
  const isFailure = typeof turn.error === "string" && turn.error !== "";
  const banner = isFailure && !isOfflineCode(turn.error) ? turn.error : undefined;
  const retryLabel =
    changedFiles > 0
      ? t("turn.regenerateWithRestore", { count: changedFiles })
      : t("turn.regenerate");
  const isFree = !chat.isBusy && !chat.lockTip && !chat.isReadOnly;
  const canRetry = isFree && content.userMessages.length > 0;
  const hasBegun = turn.items.some(({ type }) => type !== "userMessage");
  const goOn = () => void store.sending.sendText(t("request.submit"));
  return (
    <div className="response">
      <ResponseHeader
        turn={turn}
        isRunning={isRunning}
        stepCount={stepCount}
        isOpen={isOpen}
        onToggle={stepCount > 0 ? toggle : undefined}
      />
      <TurnAnswerView answer={answer} />
      {banner && (
        <TurnErrorBanner
          detail={banner}
          onContinue={canRetry && isLast && hasBegun ? goOn : undefined}
          onRetry={canRetry ? () => void store.turns.regenerateTurn(turn.id) : undefined}
          retryTooltip={changedFiles > 0 ? retryLabel : undefined}
        />
      )}
      {!isRunning && <DeviceQueueCard turn={turn} chatId={chat.id} />}
      {isLast && !chat.isReadOnly && <ImplementPlan turn={turn} hasAnswer={content.hasAnswer} />}
      {isRunning ? (
        <TurnStatus turn={turn} />
      ) : (
        <TurnFooter
          turn={turn}
          content={content}
          redirects={media.redirects}
          hasBanner={banner !== undefined}
          retryLabel={retryLabel}
        />
      )}
    </div>
  );
}

/** The agent has laid a plan, and waits to be told that it is good. */
function ImplementPlan({ turn, hasAnswer }: { turn: TurnRecord; hasAnswer: boolean }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const chat = useChatFacts();
  const { isBusy, isPlanning } = chat;
  const isPlan = turn.executionMode === "plan" || turn.workflowKind === "plan";
  if (!isPlan || !isPlanning || isBusy || turn.status !== "completed" || !hasAnswer) return null;
  return (
    <div className="plan-actions">
      <button
        type="button"
        {...unlessLocked(chat, {
          className: "button primary",
          onClick: () => void store.sending.approveAndExecutePlan(),
        })}
      >
        {t("execution.planImplement")}
        <Icon name="arrowRight" />
      </button>
    </div>
  );
}

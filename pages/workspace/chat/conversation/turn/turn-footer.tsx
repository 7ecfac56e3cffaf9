import type { Translate } from "@zundra/localization/strings";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { Icon } from "../../../kit/icons/icon.tsx";
import { IconButton } from "../../../kit/icon-button.tsx";
import { filesGoneUntold } from "../../../facts/changes/file-changes.ts";
import type { SourceRedirects } from "../../../facts/links/source-redirects.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { CopyButton } from "../../../content/copy-button.tsx";
import { copyTextOf } from "../../../content/turn-text.ts";
import { unlessLocked, useChatFacts } from "../chat-facts.ts";
import { MessageTime } from "./message-time.tsx";
import type { TurnContent } from "./turn-items.ts";

interface TurnFooterProps {
  turn: TurnRecord;
  content: TurnContent;
  /** Where the addresses lead that its tools found. */
  redirects: SourceRedirects;
  /** It failed, and a banner says why. */
  hasBanner: boolean;
  /** What sending the message again does, where it also does something to files. */
  retryLabel: string;
}

/** What can be done with an answer, and when it came. */
export function TurnFooter(props: TurnFooterProps) {
  const { turn, content, redirects, hasBanner, retryLabel } = props;
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const chat = useChatFacts();
  const { id: chatId, isBusy, hasThread, isReadOnly } = chat;
  const { hasAnswer, steps, userMessages } = content;
  const isFree = !isBusy && !isReadOnly;
  const canRate = !isReadOnly && !hasBanner && (hasAnswer || steps.length > 0);
  const canRetry = isFree && userMessages.length > 0 && (!hasBanner || hasAnswer);
  const canBranch = isFree && (hasThread || turn.items.length > 0);
  return (
    <footer className="turn-footer">
      <div className="turn-actions">
        {hasAnswer && <CopyButton getText={() => copyTextOf(turn, store.api, redirects)} />}
        {canRate && <Rating turn={turn} />}
        {canRetry && (
          <IconButton
            icon="refresh"
            label={retryLabel}
            {...unlessLocked(chat, {
              onClick: () => void store.turns.regenerateTurn(turn.id),
            })}
          />
        )}
        {canBranch && (
          <IconButton
            icon="branch"
            label={t("turn.branchFromHere")}
            {...unlessLocked(chat, {
              onClick: () => void store.chats.runAction(chatId, "fork", { turnId: turn.id }),
            })}
          />
        )}
      </div>
      <StatusNote turn={turn} hasBanner={hasBanner} />
      <GoneFiles turn={turn} />
      <MessageTime
        value={turn.completedAt}
        kind={turn.status === "completed" ? "replied" : "ended"}
      />
    </footer>
  );
}

const ratings = [
  ["up", "thumbsUp", "turn.goodResponse"],
  ["down", "thumbsDown", "turn.badResponse"],
] as const;

function Rating({ turn }: { turn: TurnRecord }) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  return ratings.map(([feedback, icon, label]) => {
    const isGiven = turn.feedback === feedback;
    return (
      <IconButton
        key={feedback}
        icon={icon}
        label={t(label)}
        aria-pressed={isGiven}
        onClick={() => void store.turns.rateTurn(turn.id, isGiven ? null : feedback)}
      />
    );
  });
}

function StatusNote({ turn, hasBanner }: Pick<TurnFooterProps, "turn" | "hasBanner">) {
  const { t } = useTranslation();
  const { status, goalCompleted, endedWithProgram } = turn;
  if (status === "interrupted") {
    const note = endedWithProgram ? "local.turn.closed" : "turn.stopped";
    return <span className="turn-status-note">{t(note)}</span>;
  }
  if (status === "failed" && !hasBanner) {
    return <span className="turn-status-note">{t("turn.incomplete")}</span>;
  }
  if (status !== "completed" || !goalCompleted) return null;
  return (
    <span className="turn-status-note">
      <Icon name="check" />
      {goalText(goalCompleted, t)}
    </span>
  );
}

const mostNamed = 3;

/** A command can delete files without a word, also such as only the user had. */
function GoneFiles({ turn }: { turn: TurnRecord }) {
  const { t } = useTranslation();
  const names = filesGoneUntold(turn);
  if (names.length === 0) return null;
  const more = names.length > mostNamed ? " …" : "";
  return (
    <span className="turn-gone-files" data-tooltip={more ? names.join("\n") : undefined}>
      {`${t("local.approval.deletedFile")}: ${names.slice(0, mostNamed).join(", ")}${more}`}
    </span>
  );
}

type CompletedGoal = NonNullable<TurnRecord["goalCompleted"]>;

function goalText({ iterations, durationSec }: CompletedGoal, t: Translate): string {
  const parts = [t("goal.completedInline")];
  if (iterations > 1) parts.push(t("goal.pass", { current: iterations }));
  if (durationSec > 0) {
    const minutes = Math.floor(durationSec / 60);
    const seconds = `${durationSec % 60}s`;
    parts.push(minutes > 0 ? `${minutes}m ${seconds}` : seconds);
  }
  return parts.join(" · ");
}

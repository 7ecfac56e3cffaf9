import type { ReplyTarget, TurnRecord } from "@zundra/protocol/records/turn";
import { useEffect, useRef, useState } from "react";
import { CopyButton } from "../../../content/copy-button.tsx";
import { copyTextOf } from "../../../content/turn-text.ts";
import { IconButton } from "../../../kit/icon-button.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useRemembered, useThreadActions } from "../conversation-context.ts";
import { assistantQuote } from "./message-texts.ts";

const assistantReactions = ["👍", "❤️", "✅", "👀", "🙏", "😂"] as const;

/** One side of a turn. */
export interface ThreadMessage {
  turn: TurnRecord;
  role: ReplyTarget["role"];
  authorName: string;
  /** "" where there is nothing to copy. */
  copyText: string;
}

/** The message has not reached the assistant, or was taken back from it. */
export const isUndelivered = ({ status }: Pick<TurnRecord, "status">): boolean =>
  status === "failed" || status === "interrupted";

/** What can be done with a message. */
export function AssistantHoverBar(message: ThreadMessage) {
  const { turn, role, authorName, copyText } = message;
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { startQuoteReply } = useThreadActions();
  return (
    <div className="im-actions assistant-im-hover-bar">
      {copyText && (
        <CopyButton
          getText={() => (role === "user" ? copyText : copyTextOf(turn, store.api))}
          labelKey="common.copy"
        />
      )}
      <IconButton
        icon="reply"
        label={t("assistants.im.reply")}
        onClick={() => startQuoteReply(assistantQuote(turn, role, authorName))}
      />
      {role === "assistant" && <AnswerActions {...message} />}
      {role === "user" && isUndelivered(turn) && (
        <IconButton
          icon="refresh"
          label={t("assistants.im.resend")}
          onClick={() => void store.sending.resendAssistantTurn(turn.id)}
        />
      )}
    </div>
  );
}

function AnswerActions({ turn, copyText }: ThreadMessage) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { canRemember, rememberedTurnIds, justRememberedTurnId, rememberText } = useRemembered();
  const isRemembered = rememberedTurnIds.has(turn.id);
  return (
    <>
      <ReactionButton turn={turn} />
      <IconButton
        icon="pin"
        label={t(turn.pinned ? "assistants.im.unpin" : "assistants.im.pin")}
        aria-pressed={turn.pinned ?? false}
        onClick={() => void store.turns.pinTurn(turn.id, !turn.pinned)}
      />
      {canRemember && copyText && (
        <IconButton
          icon={justRememberedTurnId === turn.id ? "check" : "brain"}
          label={t(isRemembered ? "assistants.im.remembered" : "assistants.im.remember")}
          aria-pressed={isRemembered}
          onClick={() => rememberText(turn.id, copyText)}
        />
      )}
    </>
  );
}

/** Closes on a press elsewhere and on Escape. */
function usePicker() {
  const [isOpen, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return undefined;
    const onPress = ({ target }: PointerEvent) => {
      if (!(target instanceof Node && box.current?.contains(target))) setOpen(false);
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.stopPropagation();
      setOpen(false);
      box.current?.querySelector("button")?.focus();
    };
    window.addEventListener("pointerdown", onPress, true);
    window.addEventListener("keydown", onKey, true);
    return () => {
      window.removeEventListener("pointerdown", onPress, true);
      window.removeEventListener("keydown", onKey, true);
    };
  }, [isOpen]);
  return { isOpen, setOpen, box };
}

function ReactionButton({ turn }: { turn: TurnRecord }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { isOpen, setOpen, box } = usePicker();
  const own = turn.reactions?.find(({ by }) => by === "user")?.emoji;
  return (
    <div ref={box} className="im-react">
      <IconButton
        icon="smilePlus"
        label={t("assistants.im.react")}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <fieldset className="im-reactions-offered" aria-label={t("assistants.im.react")}>
          {assistantReactions.map((emoji) => (
            <button
              key={emoji}
              type="button"
              aria-pressed={emoji === own}
              onClick={() => {
                setOpen(false);
                void store.turns.reactTurn(turn.id, emoji);
              }}
            >
              {emoji}
            </button>
          ))}
        </fieldset>
      )}
    </div>
  );
}

import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { KeyboardEvent } from "react";
import { Icon } from "../../../kit/icons/icon.tsx";
import { fieldReading } from "../../../kit/reading/reading-script.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useUnsent } from "../../../store/use-unsent.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { MentionBackdrop } from "../../mentions/mention-backdrop.tsx";
import { splitMentionAttachments } from "../../mentions/mention-tokens.ts";
import { useChatFacts } from "../chat-facts.ts";
import { MessageAttachments } from "./message-attachments.tsx";
import { isSendKey } from "./message-editing.ts";
import type { UserMessageProps } from "./user-message-props.ts";

/** The message as a text field. Sending it begins again from there. */
export function UserMessageEditor(props: UserMessageProps & { text: string }) {
  const { item, turnId, index, changedFiles, editing, text } = props;
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { id: chatId, isBusy } = useChatFacts();
  // It waits there while one is elsewhere.
  const [draft, setDraft, forget] = useUnsent(`edit ${chatId} ${turnId} ${index}`, () => text);
  const [isRestoring, setRestoring] = useState(true);
  const [isSubmitting, setSubmitting] = useState(false);
  const { attachments = [] } = item;
  const hasFiles = changedFiles > 0;
  const canSend = !isBusy && !isSubmitting && (draft.trim() !== "" || attachments.length > 0);

  // Another turn has begun: what is edited here is no longer the newest.
  useEffect(() => {
    if (isBusy && !isSubmitting) editing.cancel();
  }, [isBusy, isSubmitting, editing]);

  const close = () => {
    forget();
    editing.cancel();
  };
  const submit = async () => {
    if (!canSend) return;
    editing.submitted();
    setSubmitting(true);
    try {
      const options = hasFiles && ({ restoreFiles: isRestoring ? "smart" : "none" } as const);
      const isSent = await store.turns.editTurn(turnId, draft, attachments, options || {});
      if (isSent) close();
    } finally {
      setSubmitting(false);
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape" && !event.nativeEvent.isComposing) {
      event.stopPropagation();
      close();
    } else if (isSendKey(event)) {
      event.preventDefault();
      void submit();
    }
  };

  const { standalone } = splitMentionAttachments(draft, attachments);
  const toggleKey = isRestoring ? "turn.restoreFilesToggle" : "turn.keepFilesToggle";
  return (
    <div className="message-user message-user-editor">
      <DraftField
        value={draft}
        attachments={attachments}
        disabled={isBusy || isSubmitting}
        onChange={setDraft}
        onKeyDown={onKeyDown}
      />
      <MessageAttachments attachments={standalone} chatId={chatId} />
      <footer>
        {hasFiles && (
          <button
            type="button"
            className="chip-button"
            aria-pressed={isRestoring}
            disabled={isSubmitting}
            onClick={() => setRestoring(!isRestoring)}
          >
            <Icon name={isRestoring ? "rewind" : "fileDiff"} />
            <span>{t(toggleKey, { count: changedFiles })}</span>
          </button>
        )}
        <button type="button" className="button" disabled={isSubmitting} onClick={close}>
          {t("common.cancel")}
        </button>
        <button
          type="button"
          className="button primary"
          disabled={!canSend}
          onClick={() => void submit()}
        >
          {t(hasFiles && isRestoring ? "turn.restoreAndSend" : "composer.send")}
        </button>
      </footer>
    </div>
  );
}

interface DraftFieldProps extends Pick<UserMessageProps["item"], "attachments"> {
  value: string;
  disabled: boolean;
  onChange: (value: string) => void;
  onKeyDown: (event: KeyboardEvent) => void;
}

function DraftField({ value, attachments = [], disabled, onChange, onKeyDown }: DraftFieldProps) {
  const { t } = useTranslation();
  const field = useRef<HTMLTextAreaElement>(null);
  const backdrop = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current } = field;
    current?.focus({ preventScroll: true });
    current?.setSelectionRange(current.value.length, current.value.length);
  }, []);
  const follow = () => {
    if (backdrop.current && field.current) backdrop.current.scrollTop = field.current.scrollTop;
  };
  return (
    <div className="message-user-field">
      <MentionBackdrop draft={value} attachments={attachments} backdropRef={backdrop} />
      <textarea
        ref={field}
        aria-label={t("turn.editPrompt")}
        value={value}
        disabled={disabled}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
        onScroll={follow}
        {...fieldReading(value)}
      />
    </div>
  );
}

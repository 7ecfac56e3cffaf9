import { useId, useLayoutEffect, useRef, useState } from "react";
import type { ReactNode, Ref } from "react";
import { useMates } from "../../../kit/assistants/assistants-context.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { IconButton } from "../../../kit/icon-button.tsx";
import { dominantReadingScript } from "../../../kit/reading/reading-script.ts";
import { renderDraftWithMentions } from "../../mentions/mention-text.tsx";
import { splitMentionAttachments } from "../../mentions/mention-tokens.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { CopyButton } from "../../../content/copy-button.tsx";
import { unlessLocked, useChatFacts } from "../chat-facts.ts";
import { MessageTime } from "../turn/message-time.tsx";
import { messageTextOf } from "../turn/turn-items.ts";
import type { ShownItem } from "../turn/turn-items.ts";
import { MessageAttachments } from "./message-attachments.tsx";
import { attachmentTooltip, canOpenAttachment, openMessageAttachment } from "./open-attachment.ts";
import { UserMessageEditor } from "./user-message-editor.tsx";
import type { UserMessageProps } from "./user-message-props.ts";

/** Whoever leaves the editor is back at the button that opened it. */
function useWayBack(isEdited: boolean): Ref<HTMLButtonElement> {
  const opener = useRef<HTMLButtonElement>(null);
  const wasEdited = useRef(isEdited);
  useLayoutEffect(() => {
    const hasLeft = wasEdited.current && !isEdited;
    wasEdited.current = isEdited;
    // The editor of another message may have the focus by now.
    if (hasLeft && document.activeElement === document.body) {
      opener.current?.focus({ preventScroll: true });
    }
  }, [isEdited]);
  return opener;
}

/** What the user said. */
export function UserMessage(props: UserMessageProps) {
  const { item, sentAt } = props;
  const { id: chatId, lockTip } = useChatFacts();
  const isEdited = props.isEdited && lockTip === undefined;
  const opener = useWayBack(isEdited);
  const text = messageTextOf(item);
  if (isEdited) return <UserMessageEditor {...props} text={text} />;
  const { standalone } = splitMentionAttachments(text, item.attachments);
  return (
    <div className="message-user">
      <div className="message-user-body">
        <MessageAttachments attachments={standalone} chatId={chatId} />
        {text && <MessageText text={text} item={item} />}
      </div>
      <div className="message-user-footer">
        {text && <MessageActions {...props} text={text} opener={opener} />}
        <MessageTime value={sentAtOf(item) ?? sentAt} kind="sent" />
      </div>
    </div>
  );
}

const sentAtOf = ({ sentAt }: ShownItem) => (typeof sentAt === "string" ? sentAt : undefined);

/** A longer message shows its beginning. */
const folded = { characters: 420, lines: 8 };

const isLong = (text: string) =>
  text.length > folded.characters || text.split("\n").length > folded.lines;

/** More characters than a folded message shows. */
const mostFolded = 8000;

interface MessageTextProps {
  text: string;
  item: ShownItem;
  /** Stands above the words. */
  before?: ReactNode;
}

export function MessageText({ text, item, before }: MessageTextProps) {
  const { t } = useTranslation();
  const { store, snapshot } = useWorkspace();
  const { id: chatId } = useChatFacts();
  const mates = useMates();
  const [isOpen, setOpen] = useState(false);
  const textId = useId();
  const isFolding = isLong(text);
  return (
    <div className="message-user-text" data-folded={(isFolding && !isOpen) || undefined}>
      {before}
      <div id={textId} className="message-user-words" {...dominantReadingScript(text)}>
        {renderDraftWithMentions(isFolding && !isOpen ? text.slice(0, mostFolded) : text, {
          attachments: item.attachments ?? [],
          projects: snapshot.projects,
          ...(mates && { mates }),
          canOpenAttachment,
          onOpenAttachment: (attachment) => openMessageAttachment(store, chatId, attachment),
          getAttachmentTooltip: (attachment) => attachmentTooltip(attachment, t),
        })}
      </div>
      {isFolding && (
        <button
          type="button"
          className="message-fold"
          aria-expanded={isOpen}
          aria-controls={textId}
          onClick={() => setOpen(!isOpen)}
        >
          {t(isOpen ? "turn.showLess" : "turn.showMore")}
          <Icon name="chevronDown" className="fold" />
        </button>
      )}
    </div>
  );
}

type MessageActionsProps = UserMessageProps & { opener: Ref<HTMLButtonElement> };

function MessageActions({ text, ...props }: MessageActionsProps & { text: string }) {
  const { isReadOnly } = useChatFacts();
  return (
    <div className="message-user-actions">
      <CopyButton text={text} labelKey="turn.copyPrompt" />
      {!isReadOnly && <ChangingActions {...props} />}
    </div>
  );
}

/** They take back what has been said since. */
function ChangingActions({ turnId, index, changedFiles, editing, opener }: MessageActionsProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const chat = useChatFacts();
  const { isBusy } = chat;
  const hasFiles = changedFiles > 0;
  return (
    <>
      <IconButton
        icon="rewind"
        label={t(hasFiles ? "turn.restoreCheckpoint" : "turn.restoreConversation")}
        disabled={isBusy}
        {...unlessLocked(chat, {
          className: hasFiles ? "has-files" : "",
          "data-tooltip": hasFiles
            ? t("turn.restoreCheckpointFiles", { count: changedFiles })
            : t("turn.restoreConversation"),
          onClick: () => void store.turns.restoreTurn(turnId),
        })}
      />
      <IconButton
        ref={opener}
        icon="pencil"
        label={t("turn.editPrompt")}
        disabled={isBusy}
        {...unlessLocked(chat, { onClick: () => editing.start(turnId, index) })}
      />
    </>
  );
}

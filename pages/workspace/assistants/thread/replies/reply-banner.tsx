import { IconButton } from "../../../kit/icon-button.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { useThreadActions } from "../conversation-context.ts";
import { quotedText } from "../messages/message-texts.ts";
import { useQuoteAuthor } from "./quote.tsx";

/** What the next message will answer. */
export function AssistantReplyBanner() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { jumpToTurn } = useThreadActions();
  const authorOf = useQuoteAuthor();
  const quote = useWorkspaceValue(({ replyTarget }) => replyTarget);
  if (!quote) return null;
  const title = t("assistants.im.replyTo", { name: authorOf(quote) });
  return (
    <section className="im-reply" aria-label={title}>
      <Icon name="reply" />
      <button type="button" onClick={() => jumpToTurn(quote.turnId)}>
        <strong dir="auto">{title}</strong>
        <span dir="auto">{quotedText(quote)}</span>
      </button>
      <IconButton
        icon="x"
        label={t("assistants.im.cancelReply")}
        onClick={() => store.composer.setReplyTarget(null)}
      />
    </section>
  );
}

import type { ReplyTarget } from "@zundra/protocol/records/turn";
import { useTranslation } from "../../../store/language.tsx";
import { useThreadActions } from "../conversation-context.ts";
import { quotedText } from "../messages/message-texts.ts";

/** Who said what is quoted. */
export function useQuoteAuthor(): (quote: ReplyTarget) => string {
  const { t } = useTranslation();
  return ({ authorName, role }) =>
    authorName || t(role === "user" ? "assistants.im.you" : "search.assistant");
}

/** What a message answers, as a part of it. */
export function AssistantQuoteBlock({ quote }: { quote: ReplyTarget }) {
  const { jumpToTurn } = useThreadActions();
  const authorOf = useQuoteAuthor();
  return (
    <button
      type="button"
      className="im-quote"
      onClick={(event) => {
        event.stopPropagation();
        jumpToTurn(quote.turnId);
      }}
    >
      <strong dir="auto">{authorOf(quote)}</strong>
      <span dir="auto">{quotedText(quote)}</span>
    </button>
  );
}

import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { useTranslation } from "../../store/language.tsx";
import { Markdown } from "../../transcript/markdown/markdown.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import { summaryTextOf } from "../turn/turn-items.ts";
import type { ShownItem } from "../turn/turn-items.ts";

interface ThoughtsRowProps {
  id: string;
  text: string;
  isGrowing: boolean;
}

/** What an agent thinks, folded away. */
export function ThoughtsRow({ id, text, isGrowing }: ThoughtsRowProps) {
  const { t } = useTranslation();
  const { id: chatId } = useChatFacts();
  return (
    <ActivityRow
      id={id}
      icon="bulb"
      title={t(isGrowing ? "turn.thinking" : "turn.thoughts")}
      className={isGrowing ? "reasoning is-thinking" : "reasoning"}
    >
      <Markdown text={text} chatId={chatId} streaming={isGrowing} friendlyTools linksOnly />
    </ActivityRow>
  );
}

interface ThoughtsProps {
  item: ShownItem;
  hasLaterStep?: boolean | undefined;
}

export function Thoughts({ item, hasLaterStep }: ThoughtsProps) {
  const { isRunning } = useTurnFacts();
  const isGrowing = isRunning && !hasLaterStep && item.status === "inProgress";
  const text = summaryTextOf(item);
  return text ? <ThoughtsRow id={item.id} text={text} isGrowing={isGrowing} /> : null;
}

import { useMemo } from "react";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { splitSourcesSection } from "../../../facts/links/split-sources.ts";
import { useTranslation } from "../../../store/language.tsx";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { SourceChips } from "../../activity/sources/source-chips.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import { summaryTextOf } from "../turn/turn-items.ts";
import type { ShownItem } from "../turn/turn-items.ts";

interface ThoughtsTextProps {
  text: string;
  isGrowing: boolean;
}

function ThoughtsText({ text, isGrowing }: ThoughtsTextProps) {
  const { id: chatId } = useChatFacts();
  const { body, sources } = useMemo(() => splitSourcesSection(text, isGrowing), [text, isGrowing]);
  return (
    <>
      <Markdown text={body} chatId={chatId} streaming={isGrowing} friendlyTools linksOnly />
      <SourceChips sources={sources} chatId={chatId} />
    </>
  );
}

interface ThoughtsRowProps extends ThoughtsTextProps {
  id: string;
}

/** What an agent thinks, folded away. */
function ThoughtsRow({ id, text, isGrowing }: ThoughtsRowProps) {
  const { t } = useTranslation();
  return (
    <ActivityRow
      id={id}
      icon="bulb"
      title={t(isGrowing ? "turn.thinking" : "turn.thoughts")}
      className={isGrowing ? "reasoning is-thinking" : "reasoning"}
    >
      <ThoughtsText text={text} isGrowing={isGrowing} />
    </ActivityRow>
  );
}

/** What an agent says on the way to its answer. Our first engine said how far it was, for all to read. */
export function ProgressNote(props: ThoughtsRowProps) {
  const { t } = useTranslation();
  const { transport } = useTurnFacts();
  if (transport !== "sdk") return <ThoughtsRow {...props} />;
  return (
    <div className="activity progress-note" role="note" aria-label={t("turn.progressNote")}>
      <ThoughtsText {...props} />
    </div>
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

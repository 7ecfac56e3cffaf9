import { isInFlightStatus } from "@zundra/protocol/item-status";
import { useMemo } from "react";
import { mediaEntriesOfMarkdown } from "../../activity/media/answer-media.ts";
import type { DrawMedia } from "../../activity/media/answer-media.ts";
import { SourcePagesSection } from "../../activity/sources/source-chips.tsx";
import { splitSourcesSection } from "../../../facts/links/split-sources.ts";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useFollowBottom } from "../follow-bottom.ts";
import { AnswerImages } from "../media/answer-images.tsx";
import type { AnswerReference } from "../media/turn-media.ts";
import { useTurnMedia } from "../media/turn-media-context.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import { messageTextOf } from "../turn/turn-items.ts";
import { ProgressNote } from "./thoughts.tsx";
import type { ItemProps } from "./item-props.ts";

/** What an agent says: its answer, or a note on the way, which stands among its thoughts. */
export function AgentMessage({ item, isNote, hasLaterStep }: ItemProps) {
  const { isRunning } = useTurnFacts();
  const text = messageTextOf(item);
  if (!text) return null;
  const isGrowing = isRunning && !hasLaterStep && isInFlightStatus(item.status);
  if (isNote) return <ProgressNote id={item.id} text={text} isGrowing={isGrowing} />;
  return <Answer id={item.id} text={text} isGrowing={isGrowing} />;
}

interface AnswerProps {
  id: string;
  text: string;
  isGrowing: boolean;
}

/** The same function always, or a growing answer would be drawn anew at each word. */
const draw: DrawMedia<AnswerReference> = (references) => <AnswerImages references={references} />;

function Answer({ id, text, isGrowing }: AnswerProps) {
  const { id: chatId } = useChatFacts();
  const followBottom = useFollowBottom();
  const turnMedia = useTurnMedia();
  const { body, sources } = useMemo(() => splitSourcesSection(text, isGrowing), [text, isGrowing]);
  const media = useMemo(
    () => turnMedia && mediaEntriesOfMarkdown(body, turnMedia.resolve, new Set(), draw, isGrowing),
    [turnMedia, body, isGrowing],
  );
  return (
    <>
      {body && (
        <div className="assistant-prose" data-message={id}>
          <Markdown
            text={body}
            chatId={chatId}
            media={media}
            streaming={isGrowing}
            onImageLoad={followBottom}
          />
        </div>
      )}
      <SourcePagesSection sources={sources} chatId={chatId} />
    </>
  );
}

import { isInFlightStatus } from "@zundra/protocol/item-status";
import { Markdown } from "../../transcript/markdown/markdown.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useFollowBottom } from "../follow-bottom.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import { messageTextOf } from "../turn/turn-items.ts";
import { ThoughtsRow } from "./thoughts.tsx";
import type { ItemProps } from "./turn-item-view.tsx";

/** What an agent says: its answer, or a note on the way, which stands among its thoughts. */
export function AgentMessage({ item, isNote, hasLaterStep }: ItemProps) {
  const { isRunning } = useTurnFacts();
  const { id: chatId } = useChatFacts();
  const followBottom = useFollowBottom();
  const text = messageTextOf(item);
  if (!text) return null;
  const isGrowing = isRunning && !hasLaterStep && isInFlightStatus(item.status);
  if (isNote) return <ThoughtsRow id={item.id} text={text} isGrowing={isGrowing} />;
  return (
    <div className="assistant-prose" data-message={item.id}>
      <Markdown text={text} chatId={chatId} streaming={isGrowing} onImageLoad={followBottom} />
    </div>
  );
}

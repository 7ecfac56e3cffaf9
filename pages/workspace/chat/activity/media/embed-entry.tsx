import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { foundMediaOf } from "@zundra/protocol/tool-finds/media";
import { EmbedCard } from "../../../content/embeds/embed-card.tsx";
import type { Fields } from "./media-result.ts";

interface MediaEmbedEntryProps {
  entry: Fields;
  embed: MediaEmbed;
  chatId: string;
}

/** The player of something that a tool found, with what the tool knows of it. */
export function MediaEmbedEntry({ entry, embed, chatId }: MediaEmbedEntryProps) {
  const { title, author, thumbnailUrl, durationSeconds, timestamps } = foundMediaOf(entry);
  return (
    <EmbedCard
      embed={embed}
      chatId={chatId}
      title={title}
      author={author}
      thumbnailUrl={thumbnailUrl}
      duration={durationSeconds}
      timeline={timestamps}
      topComments={entry.topComments ?? entry.comments}
    />
  );
}

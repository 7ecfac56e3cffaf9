import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { EmbedCard } from "../../../content/embeds/embed-card.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import type { Fields } from "./media-result.ts";

interface MediaEmbedEntryProps {
  entry: Fields;
  embed: MediaEmbed;
  chatId: string;
}

/** The player of something that a tool found, with what the tool knows of it. */
export function MediaEmbedEntry({ entry, embed, chatId }: MediaEmbedEntryProps) {
  const { author, channel, uploader, creator } = entry;
  const { thumbnailUrl, thumbnail, coverUrl, posterUrl } = entry;
  return (
    <EmbedCard
      embed={embed}
      chatId={chatId}
      title={firstText([entry.title])}
      author={firstText([author, channel, uploader, creator])}
      thumbnailUrl={firstText([thumbnailUrl, thumbnail, coverUrl, posterUrl])}
      duration={entry.duration}
      timeline={entry.timestamps ?? entry.timeline}
      topComments={entry.topComments ?? entry.comments}
    />
  );
}

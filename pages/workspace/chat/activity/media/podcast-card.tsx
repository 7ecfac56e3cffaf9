import { podcastOf } from "@zundra/protocol/tool-finds/podcasts";
import { useState } from "react";
import { LocalMediaPlayer } from "../../../content/media/media-player.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../../store/language.tsx";
import type { Fields } from "./media-result.ts";
import "./podcast-card.css";

interface PodcastStudioCardProps {
  payload: Fields;
  chatId: string;
}

const voices = ["Ruve", "Vedod"];
const firstVoice = /nova|host a/i;

/** A conversation between two voices: to hear, and to read. */
export function PodcastStudioCard({ payload, chatId }: PodcastStudioCardProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const { audioPath: path, turns, ...podcast } = podcastOf(payload);
  const title = podcast.title || t("media.localAudio");
  const speakers = new Set(turns.map(({ speaker }) => speaker).filter(Boolean));
  return (
    <article className="podcast-card" aria-label={title}>
      {path && (
        <LocalMediaPlayer
          chatId={chatId}
          path={path}
          kind="audio"
          variant="podcast"
          label={title}
          subtitle={[...speakers].slice(0, 3).join(" · ")}
        />
      )}
      {turns.length > 0 && (
        <button
          type="button"
          className="detail-more"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {t("ui.5928e1ab356e")}
          {turns.length} {t("ui.b2dc6ec57676")}
          <Icon name={isOpen ? "chevronUp" : "chevronDown"} />
        </button>
      )}
      {isOpen && (
        <ol className="podcast-turns">
          {turns.map(({ speaker, text }, index) => {
            const name = speaker || voices[index % 2];
            const isFirst = index % 2 === 0 || firstVoice.test(speaker);
            return (
              // oxlint-disable-next-line react/no-array-index-key -- what is said has no other name
              <li key={index} data-voice={isFirst ? "nova" : "atlas"}>
                <span className="podcast-speaker">{name}</span>
                <ReadingText as="p" text={text} />
              </li>
            );
          })}
        </ol>
      )}
    </article>
  );
}

import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { useState } from "react";
import type { SyntheticEvent } from "react";
import { MediaGlyph } from "../../kit/icons/media-glyph.tsx";
import { useTranslation } from "../../store/language.tsx";
import { embedPosters, normalizeMediaClock } from "./embed-addresses.ts";

interface EmbedFacadeProps {
  embed: MediaEmbed;
  thumbnailUrl: string | undefined;
  title: string;
  author: string;
  duration: unknown;
  frameName: string;
  isStarting: boolean;
  isReady: boolean;
  onWarmUp: () => void;
  onStart: () => void;
}

/** Where a service has no such picture of a film, it gives a tiny grey one. */
const isNoPicture = ({ src, naturalWidth, naturalHeight }: HTMLImageElement) =>
  /(?:maxres|sd)default\.jpg$/.test(new URL(src).pathname) &&
  naturalWidth <= 120 &&
  naturalHeight <= 90;

/** The picture of a film, until somebody wants to see the film. */
export function EmbedFacade(props: EmbedFacadeProps) {
  const { embed, title, author, isStarting, isReady, onWarmUp, onStart } = props;
  const posters = embedPosters(embed, props.thumbnailUrl);
  const [tried, setTried] = useState(0);
  const [hasPoster, setHasPoster] = useState(false);
  const poster = posters[tried];
  const skip = () => setTried(tried + 1);
  const onLoad = ({ currentTarget }: SyntheticEvent<HTMLImageElement>) =>
    isNoPicture(currentTarget) ? skip() : setHasPoster(true);

  const duration = normalizeMediaClock(props.duration);
  const marks = {
    "is-vertical": embed.aspectRatio === "9:16",
    "has-poster": hasPoster,
    "is-activating": isStarting,
    "is-ready": isReady,
  };
  const classes = Object.entries(marks).flatMap(([name, holds]) => (holds ? [name] : []));
  return (
    <button
      type="button"
      name={props.frameName}
      className={["official-embed-facade", `is-platform-${embed.platform}`, ...classes].join(" ")}
      aria-label={title ? `${title} — ${embed.platformLabel}` : embed.platformLabel}
      aria-busy={isStarting || undefined}
      disabled={isStarting || isReady}
      tabIndex={isReady ? -1 : undefined}
      onPointerEnter={onWarmUp}
      onFocus={onWarmUp}
      onClick={onStart}
    >
      {poster && (
        <img
          className="official-embed-poster"
          src={poster}
          alt=""
          loading="lazy"
          decoding="async"
          referrerPolicy="no-referrer"
          onLoad={onLoad}
          onError={skip}
        />
      )}
      <span className="official-embed-play" aria-hidden="true">
        {isStarting ? <span className="spinner" /> : <MediaGlyph kind="play" />}
      </span>
      <span className="official-embed-words">
        <span className="official-embed-title">
          <bdi>{title}</bdi>
          {author && <bdi className="official-embed-author">{author}</bdi>}
        </span>
        <span className="official-embed-corner">
          {duration && <span>{duration}</span>}
          <span translate="no">{embed.platformLabel}</span>
        </span>
      </span>
    </button>
  );
}

/** The place of a player that is on its way. */
export function EmbedSkeleton({ embed, isReady }: { embed: MediaEmbed; isReady: boolean }) {
  const { t } = useTranslation();
  const kind = embed.kind === "audio" ? "is-audio" : "is-social";
  return (
    <span
      className={`official-embed-skeleton ${kind}${isReady ? " is-ready" : ""}`}
      role={isReady ? undefined : "status"}
      aria-hidden={isReady || undefined}
      aria-label={isReady ? undefined : t("media.embedLoading")}
    >
      <span className="official-embed-block" />
      <span className="official-embed-lines">
        <span />
        <span />
      </span>
      <span translate="no">{embed.platformLabel}</span>
    </span>
  );
}

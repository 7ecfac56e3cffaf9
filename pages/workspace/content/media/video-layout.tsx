import { useEffect, useRef, useState } from "react";
import type { CSSProperties } from "react";
import { MediaGlyph } from "../../kit/icons/media-glyph.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import {
  GlyphButton,
  LoopAndSpeed,
  MediaFileActions,
  MediaSlider,
  SkipButtons,
  Volume,
} from "./media-controls.tsx";
import type { PlayerLayoutProps } from "./player-props.ts";
import { usePlayer } from "./use-player.ts";

/** Parts of a film that are here already, in percent. */
function bufferedParts({
  buffered,
  duration,
}: HTMLVideoElement): { start: number; length: number }[] {
  if (!(duration > 0)) return [];
  return Array.from({ length: buffered.length }, (_, index) => {
    const [start, end] = [buffered.start(index), buffered.end(index)];
    return { start: (100 * start) / duration, length: (100 * (end - start)) / duration };
  });
}

function useFullscreen() {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const card = useRef<HTMLElement>(null);
  const [isFull, setFull] = useState(false);
  useEffect(() => {
    const read = () => setFull(document.fullscreenElement === card.current);
    document.addEventListener("fullscreenchange", read);
    return () => document.removeEventListener("fullscreenchange", read);
  }, []);
  const toggle = async () => {
    try {
      await (isFull ? document.exitFullscreen() : card.current?.requestFullscreen());
    } catch {
      store.setNotice(t("media.fullscreenUnavailable"), true);
    }
  };
  return { card, isFull, toggle: () => void toggle() };
}

/** A film, with its controls over it. */
export function VideoLayout(props: PlayerLayoutProps) {
  const { mediaKey, source, title, extension, chatId, path } = props;
  const { t } = useTranslation();
  const element = useRef<HTMLVideoElement>(null);
  const player = usePlayer(element, mediaKey, props);
  const { card, isFull, toggle } = useFullscreen();
  const [ratio, setRatio] = useState<number>();
  const [parts, setParts] = useState<ReturnType<typeof bufferedParts>>([]);
  const { isPlaying, isReady, togglePlay, time, duration, timeText } = player;

  const readFilm = () => {
    const film = element.current;
    if (!film) return;
    setParts(bufferedParts(film));
    if (film.videoHeight > 0) setRatio(film.videoWidth / film.videoHeight);
  };
  const classes = ["local-video", isPlaying && "is-playing", isFull && "is-fullscreen"];
  const playLabel = t(isPlaying ? "media.pause" : "media.play");
  return (
    <article
      ref={card}
      className={classes.filter(Boolean).join(" ")}
      aria-label={title}
      data-file={title}
      style={ratio ? ({ "--local-video-ratio": ratio } as CSSProperties) : undefined}
    >
      <div className="local-video-screen">
        {/* oxlint-disable-next-line jsx-a11y/media-has-caption, jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- agents make no captions; the buttons below do the same */}
        <video
          ref={element}
          src={source?.address}
          preload="metadata"
          playsInline
          aria-label={title}
          onClick={togglePlay}
          onDoubleClick={toggle}
          {...player.events}
          onLoadedMetadata={() => {
            readFilm();
            player.events.onLoadedMetadata();
          }}
          onProgress={readFilm}
        />
        {!isPlaying && (
          <button
            type="button"
            className="local-video-play"
            aria-label={playLabel}
            disabled={!isReady}
            onClick={togglePlay}
          >
            <MediaGlyph kind="play" />
          </button>
        )}
      </div>
      <MediaSlider
        label={t("media.seek")}
        value={time}
        max={duration}
        valueText={timeText}
        disabled={duration === 0}
        className="local-video-seek"
        onChange={player.seek}
      >
        <span className="local-media-track">
          {parts.map(({ start, length }) => (
            <i key={start} style={{ insetInlineStart: `${start}%`, width: `${length}%` }} />
          ))}
        </span>
      </MediaSlider>
      <div className="local-media-controls">
        <GlyphButton
          glyph={isPlaying ? "pause" : "play"}
          label={playLabel}
          disabled={!isReady}
          onClick={togglePlay}
        />
        <SkipButtons player={player} />
        <LoopAndSpeed player={player} />
        <span className="local-media-time">{timeText}</span>
        <Volume player={player} />
        <GlyphButton
          glyph="fullscreen"
          label={t(isFull ? "media.exitFullscreen" : "media.expand")}
          onClick={toggle}
        />
      </div>
      <div className="local-video-caption">
        <span>
          <bdi>{title}</bdi> {[t("media.localVideo"), extension].filter(Boolean).join(" · ")}
        </span>
        <MediaFileActions
          chatId={chatId}
          path={path}
          inCanvas={props.inCanvas ?? false}
          onOpenCanvas={props.onOpenCanvas}
        />
      </div>
    </article>
  );
}

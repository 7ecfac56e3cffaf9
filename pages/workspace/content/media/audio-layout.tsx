import { useRef, useState } from "react";
import type { PointerEvent } from "react";
import { MediaGlyph } from "../../kit/icons/media-glyph.tsx";
import { ReadingText } from "../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../store/language.tsx";
import { ChatImage } from "../images/chat-image.tsx";
import {
  LoopAndSpeed,
  MediaFileActions,
  MediaSlider,
  SkipButtons,
  Volume,
} from "./media-controls.tsx";
import type { PlayerLayoutProps } from "./player-props.ts";
import { formatMediaTime } from "./media-text.ts";
import { useWaveform } from "./use-media-source.ts";
import { usePlayer } from "./use-player.ts";
import type { Player } from "./use-player.ts";
import { waveformBars } from "./waveform.ts";

/** A sound, with its loudness as the way through it. */
export function AudioLayout(props: PlayerLayoutProps) {
  const { mediaKey, source, title, extension, subtitle, variant, coverUrl, chatId, path } = props;
  const { t } = useTranslation();
  const element = useRef<HTMLAudioElement>(null);
  const player = usePlayer(element, mediaKey, props);
  const bars = useWaveform(mediaKey, source);
  const { isPlaying, isReady, togglePlay } = player;
  const playLabel = t(isPlaying ? "media.pause" : "media.play");
  const classes = ["local-audio", isPlaying && "is-playing", variant && "is-podcast"];
  return (
    <article className={classes.filter(Boolean).join(" ")} aria-label={title} data-file={title}>
      {/* oxlint-disable-next-line jsx-a11y/media-has-caption -- agents make no captions */}
      <audio ref={element} src={source?.address} preload="metadata" {...player.events} />
      <button
        type="button"
        className="local-audio-cover"
        aria-label={playLabel}
        data-tooltip={playLabel}
        disabled={!isReady}
        onClick={togglePlay}
      >
        {coverUrl && <ChatImage chatId={chatId} source={coverUrl} fallback={null} isAsked />}
        <MediaGlyph kind={isPlaying ? "pause" : "play"} />
      </button>
      <div className="local-audio-words">
        <ReadingText className="local-audio-title" text={title} />
        <span className="local-audio-facts">
          {[subtitle || t("media.localAudio"), extension].filter(Boolean).join(" · ")}
        </span>
      </div>
      <MediaFileActions
        chatId={chatId}
        path={path}
        inCanvas={props.inCanvas ?? false}
        onOpenCanvas={props.onOpenCanvas}
      />
      <Waveform player={player} bars={bars} />
      <div className="local-media-controls">
        <SkipButtons player={player} />
        <LoopAndSpeed player={player} />
        <span className="local-media-time">{player.timeText}</span>
        <Volume player={player} />
      </div>
    </article>
  );
}

const evenBars = Array.from({ length: waveformBars }, () => 3);

function Waveform({ player, bars }: { player: Player; bars: readonly number[] }) {
  const { t } = useTranslation();
  const { time, duration, progress, seek, timeText } = player;
  const [pointed, setPointed] = useState<number>();
  const onPointerMove = ({ currentTarget, clientX }: PointerEvent<HTMLElement>) => {
    const { left, right, width } = currentTarget.getBoundingClientRect();
    const isRtl = getComputedStyle(currentTarget).direction === "rtl";
    const start = isRtl ? right - clientX : clientX - left;
    setPointed(duration > 0 ? Math.min(1, Math.max(0, start / width)) : undefined);
  };
  const shown = bars.length > 0 ? bars : evenBars;
  return (
    <span
      className="local-audio-wave"
      onPointerMove={onPointerMove}
      onPointerLeave={() => setPointed(undefined)}
    >
      <MediaSlider
        label={t("media.seek")}
        value={time}
        max={duration}
        valueText={timeText}
        disabled={duration === 0}
        onChange={seek}
      >
        <span className="local-audio-bars" aria-hidden="true">
          {shown.map((height, index) => {
            const end = (100 * (index + 1)) / shown.length;
            const isPointed = pointed !== undefined && end <= 100 * pointed;
            return (
              <i
                // oxlint-disable-next-line react/no-array-index-key -- bars have no other name
                key={index}
                className={end <= progress ? "is-active" : isPointed ? "is-hovered" : undefined}
                style={{ height }}
              />
            );
          })}
        </span>
      </MediaSlider>
      {pointed !== undefined && (
        <span
          className="local-audio-hover"
          style={{ insetInlineStart: `${Math.min(92, Math.max(8, 100 * pointed))}%` }}
        >
          {formatMediaTime(pointed * duration)}
        </span>
      )}
    </span>
  );
}

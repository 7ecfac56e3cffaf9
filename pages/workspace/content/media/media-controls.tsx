import type { CSSProperties, ReactNode } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { MediaGlyph } from "../../kit/icons/media-glyph.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ArtifactOpenButton } from "../artifact-open-button.tsx";
import { revealOrDownloadAction } from "../reveal.ts";
import type { Player } from "./use-player.ts";

interface MediaSliderProps {
  label: string;
  value: number;
  max?: number;
  valueText?: string | undefined;
  disabled?: boolean | undefined;
  className?: string | undefined;
  onChange: (value: number) => void;
  /** What shows the value; without it, a plain track does. */
  children?: ReactNode;
}

/** A slider that can look like anything. */
export function MediaSlider(props: MediaSliderProps) {
  const { label, value, max = 100, valueText, disabled, className = "", onChange } = props;
  const filled = { "--filled": `${max > 0 ? (100 * value) / max : 0}%` } as CSSProperties;
  return (
    <span className={`local-media-slider ${className}`.trimEnd()} style={filled}>
      {props.children ?? <span className="local-media-track" />}
      <input
        type="range"
        className="local-media-slider-input"
        min={0}
        max={max || 1}
        step="any"
        value={value}
        disabled={disabled}
        aria-label={label}
        aria-valuetext={valueText}
        onChange={({ target }) => onChange(target.valueAsNumber)}
      />
    </span>
  );
}

interface GlyphButtonProps {
  glyph: string;
  label: string;
  disabled?: boolean;
  pressed?: boolean;
  className?: string;
  onClick: () => void;
}

export function GlyphButton({ glyph, label, pressed, className = "", ...rest }: GlyphButtonProps) {
  return (
    <button
      type="button"
      className={`icon-button ${className}`.trimEnd()}
      aria-label={label}
      aria-pressed={pressed}
      data-tooltip={label}
      {...rest}
    >
      <MediaGlyph kind={glyph} />
    </button>
  );
}

const skip = 10;

export function SkipButtons({ player }: { player: Player }) {
  const { time, duration, seek } = player;
  return [-skip, skip].map((seconds) => (
    <button
      key={seconds}
      type="button"
      className="chip-button"
      disabled={duration === 0}
      onClick={() => seek(time + seconds)}
    >
      <span dir="ltr">{seconds < 0 ? `−${skip}s` : `+${skip}s`}</span>
    </button>
  ));
}

/** Again and again, and how fast. */
export function LoopAndSpeed({ player }: { player: Player }) {
  const { t } = useTranslation();
  const { isReady, loop, rate, toggleLoop, changeSpeed } = player;
  return (
    <>
      <GlyphButton
        glyph="loop"
        label={t("media.loop")}
        pressed={loop}
        disabled={!isReady}
        onClick={toggleLoop}
      />
      <button
        type="button"
        className={rate === 1 ? "chip-button" : "chip-button is-active"}
        aria-label={`${t("media.speed")}, ${rate}×`}
        data-tooltip={t("media.speed")}
        disabled={!isReady}
        onClick={changeSpeed}
      >
        <span dir="ltr">{rate}×</span>
      </button>
    </>
  );
}

export function Volume({ player }: { player: Player }) {
  const { t } = useTranslation();
  const { isReady, loudness, toggleMute, setVolume } = player;
  return (
    <span className="local-media-volume">
      <GlyphButton
        glyph={loudness === 0 ? "volumeMute" : "volume"}
        label={t(loudness === 0 ? "media.unmute" : "media.mute")}
        disabled={!isReady}
        onClick={toggleMute}
      />
      <MediaSlider
        label={t("media.volume")}
        value={100 * loudness}
        disabled={!isReady}
        onChange={setVolume}
      />
    </span>
  );
}

interface MediaFileActionsProps {
  chatId: string;
  path: string;
  inCanvas: boolean;
  onOpenCanvas: () => void;
}

/** Opens a file beside the chat, and in its folder. */
export function MediaFileActions(props: MediaFileActionsProps) {
  const { t } = useTranslation();
  if (props.inCanvas) return null;
  return (
    <span className="local-media-actions">
      <ArtifactOpenButton label={t("canvas.openInCanvas")} onClick={props.onOpenCanvas} />
      <RevealMedia {...props} />
    </span>
  );
}

export function RevealMedia({ chatId, path }: Pick<MediaFileActionsProps, "chatId" | "path">) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const reveal = store.api?.chats?.reveal;
  if (!reveal || !path) return null;
  const { icon, label } = revealOrDownloadAction(store.getSnapshot(), chatId, path, "file", t);
  const run = () =>
    void reveal(chatId, path).catch((error: unknown) => store.notices.notifyError(error));
  return <IconButton icon={icon} label={label} onClick={run} />;
}

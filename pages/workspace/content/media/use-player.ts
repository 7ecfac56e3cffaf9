import { useEffect, useRef, useState } from "react";
import type { RefObject } from "react";
import { cacheLifetime } from "../../facts/caches/chat-view-caches.ts";
import type { MediaAddress } from "../../facts/caches/media-addresses.ts";
import { chatViewCachesOf } from "../../store/chat-view-resources.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { formatMediaTime, nextSpeed } from "./media-text.ts";

interface PlayerState {
  time: number;
  /** 0 until it is known. */
  duration: number;
  isPlaying: boolean;
  rate: number;
  volume: number;
  muted: boolean;
  loop: boolean;
}

const atRest: PlayerState = {
  time: 0,
  duration: 0,
  isPlaying: false,
  rate: 1,
  volume: 1,
  muted: false,
  loop: false,
};

const stateOf = (media: HTMLMediaElement): PlayerState => ({
  time: media.currentTime,
  duration: Number.isFinite(media.duration) ? media.duration : 0,
  isPlaying: !media.paused && !media.ended,
  rate: media.playbackRate,
  volume: media.volume,
  muted: media.muted,
  loop: media.loop,
});

const clamp = (value: number, most: number) => Math.min(most, Math.max(0, value));

export type Player = ReturnType<typeof usePlayer>;

interface PlayerOptions {
  source: MediaAddress | undefined;
  onReady?: (() => void) | undefined;
  onUnplayable: () => void;
}

/** A sound or film with its controls. Where and how it was played is kept for a while under `key`. */
export function usePlayer(
  element: RefObject<HTMLMediaElement | null>,
  key: string,
  { source, onReady, onUnplayable }: PlayerOptions,
) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const [caches] = useState(() => chatViewCachesOf(store));
  const [state, setState] = useState(atRest);
  const saved = useRef(caches.positions.peek(key));

  useEffect(() => {
    const media = element.current;
    return () => {
      if (!media) return;
      media.pause();
      const { time, rate, volume, muted, loop } = stateOf(media);
      const hasBegun = media.readyState > 0;
      if (caches.active && hasBegun) {
        caches.positions.set(key, { time, rate, volume, muted, loop }, cacheLifetime);
      }
    };
  }, [element, caches, key]);

  const change = (apply: (media: HTMLMediaElement) => void) => {
    const media = element.current;
    if (!media) return;
    apply(media);
    setState(stateOf(media));
  };
  const sync = () => change(() => {});

  const restore = () => {
    change((media) => {
      const known = saved.current;
      saved.current = undefined;
      if (!known) return;
      const { duration } = media;
      media.currentTime = Number.isFinite(duration) ? clamp(known.time, duration) : known.time;
      media.playbackRate = known.rate;
      media.volume = known.volume;
      media.muted = known.muted;
      media.loop = known.loop;
    });
    onReady?.();
  };

  const play = async () => {
    const media = element.current;
    if (!media || !source) return;
    if (!media.paused) {
      media.pause();
      return;
    }
    try {
      await media.play();
    } catch (error) {
      const name = error instanceof Error ? error.name : "";
      if (name === "NotSupportedError") onUnplayable();
      else if (name !== "AbortError") store.setNotice(t("media.unavailable"), true);
    }
  };

  const loudness = state.muted ? 0 : state.volume;
  const { time, duration } = state;
  return {
    ...state,
    isReady: source !== undefined,
    /** What one hears, from 0 to 1. */
    loudness,
    /** In percent. */
    progress: duration > 0 ? Math.min(100, (100 * time) / duration) : 0,
    timeText: `${formatMediaTime(time)} / ${duration > 0 ? formatMediaTime(duration) : "–:––"}`,
    togglePlay: () => void play(),
    seek: (to: number) =>
      change((media) => {
        if (duration > 0) media.currentTime = clamp(to, duration);
      }),
    changeSpeed: () =>
      change((media) => {
        media.playbackRate = nextSpeed(media.playbackRate);
      }),
    toggleLoop: () =>
      change((media) => {
        media.loop = !media.loop;
      }),
    toggleMute: () =>
      change((media) => {
        if (media.volume === 0) media.volume = 1;
        media.muted = loudness > 0;
      }),
    setVolume: (percent: number) =>
      change((media) => {
        media.volume = clamp(percent / 100, 1);
        media.muted = false;
      }),
    /** For the element that plays. */
    events: {
      onLoadedMetadata: restore,
      onDurationChange: sync,
      onTimeUpdate: sync,
      onPlay: sync,
      onPause: sync,
      onEnded: sync,
      onVolumeChange: sync,
      onRateChange: sync,
      onError: () => source && onUnplayable(),
    },
  };
}

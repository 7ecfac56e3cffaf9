import { useEffect, useState } from "react";
import { cacheLifetime } from "../../chat-view/chat-view-caches.ts";
import { chatViewCachesOf } from "../../store/chat-view-resources.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { isPlayable } from "./media-text.ts";
import type { PlayedKind } from "./media-text.ts";
import { audioWaveform } from "./waveform.ts";

export interface MediaFile {
  chatId: string;
  /** "" for a sound that is only here as an address. */
  path: string;
  dataUrl?: string | undefined;
  kind: PlayedKind;
}

interface MediaSource {
  /** Nothing while it is loading. */
  address?: string | undefined;
  isUnavailable: boolean;
  giveUp: () => void;
}

/** The address under which a file can be played; `key` names the file in its present state. */
export function useMediaSource(key: string, file: MediaFile): MediaSource {
  const { chatId, path, dataUrl, kind } = file;
  const { store } = useWorkspace();
  const caches = chatViewCachesOf(store);
  const [address, setAddress] = useState(() => (path ? caches.media.peek(key) : dataUrl));
  const [isUnavailable, setUnavailable] = useState(false);

  useEffect(() => {
    let isCurrent = true;
    const load = async () => {
      const read = store.api?.chats?.media;
      const loaded = path ? await read?.(chatId, path) : dataUrl;
      if (!loaded) throw new Error("Media preview unavailable.");
      if (!isPlayable(loaded, kind)) throw new Error("Unsupported media preview response.");
      return loaded;
    };
    caches.media.read(key, load, cacheLifetime).then(
      (loaded) => isCurrent && caches.active && setAddress(loaded),
      () => isCurrent && setUnavailable(true),
    );
    return () => {
      isCurrent = false;
    };
  }, [store, caches, key, chatId, path, dataUrl, kind]);
  return { address, isUnavailable, giveUp: () => setUnavailable(true) };
}

/** Longer sounds take too long to look at. */
const longestDrawn = 2 * 1024 * 1024;

/** How loud a sound is from part to part, as soon as that is known. */
export function useWaveform(key: string, address: string | undefined): readonly number[] {
  const caches = chatViewCachesOf(useWorkspace().store);
  const [bars, setBars] = useState<readonly number[]>(() => caches.waveforms.peek(key) ?? []);
  useEffect(() => {
    if (!address || address.length > longestDrawn || !("OfflineAudioContext" in window)) {
      return undefined;
    }
    let isCurrent = true;
    caches.waveforms
      .read(key, () => audioWaveform(address), cacheLifetime)
      .then(
        (found) => isCurrent && setBars(found),
        // Then the bars are all alike.
        () => {},
      );
    return () => {
      isCurrent = false;
    };
  }, [caches, key, address]);
  return bars;
}

import { useEffect, useState } from "react";
import { cacheLifetime, fileCacheKey } from "../../facts/caches/chat-view-caches.ts";
import type { MediaAddress } from "../../facts/caches/media-addresses.ts";
import { resolveChatPath } from "../../facts/paths/workspace-paths.ts";
import { chatViewCachesOf } from "../../store/chat-view-resources.ts";
import type { WorkspaceController } from "../../store/workspace-controller.ts";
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

/** Names the file in its present state, however its path is written. */
export function mediaKeyOf(
  store: WorkspaceController,
  { chatId, path, dataUrl = "", kind }: MediaFile,
): string {
  const { chat } = store.getSnapshot();
  const whole = path && chat?.id === chatId ? resolveChatPath(path, chat.cwd) : path;
  return `${fileCacheKey(store, chatId, whole || dataUrl)} ${kind}`;
}

interface MediaSource {
  /** Nothing while it is loading. */
  source?: MediaAddress | undefined;
  isUnavailable: boolean;
  giveUp: () => void;
}

/** In bytes. */
async function sizeOf(address: string): Promise<number> {
  if (!address.startsWith("blob:")) return (3 * address.length) / 4;
  const { headers, body } = await fetch(address);
  void body?.cancel();
  return Number(headers.get("content-length"));
}

/** The address under which a file can be played; `key` is its `mediaKeyOf`. */
export function useMediaSource(key: string, file: MediaFile): MediaSource {
  const { chatId, path, dataUrl = "", kind } = file;
  const { store } = useWorkspace();
  const { media } = chatViewCachesOf(store);
  const [source, setSource] = useState(() => (path ? media.peek(key) : undefined));
  const [isUnavailable, setUnavailable] = useState(false);

  useEffect(() => {
    let isCurrent = true;
    const load = async () => {
      const address = path ? await store.api?.chats?.media?.(chatId, path) : dataUrl;
      if (!address) throw new Error("Media preview unavailable.");
      if (!isPlayable(address, kind)) throw new Error("Unsupported media preview response.");
      return { address, size: await sizeOf(address) };
    };
    const held = media.hold(key, load);
    held.media.then(
      (loaded) => isCurrent && setSource(loaded),
      () => isCurrent && setUnavailable(true),
    );
    return () => {
      isCurrent = false;
      held.release();
    };
  }, [store, media, key, chatId, path, dataUrl, kind]);
  return { source, isUnavailable, giveUp: () => setUnavailable(true) };
}

/** In bytes: longer sounds take too long to look at. */
const longestDrawn = 1.5 * 1024 * 1024;

/** How loud a sound is from part to part, as soon as that is known. */
export function useWaveform(key: string, source: MediaAddress | undefined): readonly number[] {
  const caches = chatViewCachesOf(useWorkspace().store);
  const [bars, setBars] = useState<readonly number[]>(() => caches.waveforms.peek(key) ?? []);
  useEffect(() => {
    if (!source || source.size > longestDrawn || !("OfflineAudioContext" in window)) {
      return undefined;
    }
    let isCurrent = true;
    caches.waveforms
      .read(key, () => audioWaveform(source.address), cacheLifetime)
      .then(
        (found) => isCurrent && setBars(found),
        // Then the bars are all alike.
        () => {},
      );
    return () => {
      isCurrent = false;
    };
  }, [caches, key, source]);
  return bars;
}

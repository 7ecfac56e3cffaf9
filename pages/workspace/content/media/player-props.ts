import type { MediaFile } from "./use-media-source.ts";
import type { MediaAddress } from "../../facts/caches/media-addresses.ts";
import type { MediaTitle } from "./media-text.ts";

/** What both kinds of player are given. */
export interface PlayerLayoutProps extends MediaPlayerProps, MediaTitle {
  /** Names the file in its present state. */
  mediaKey: string;
  source: MediaAddress | undefined;
  onUnplayable: () => void;
  onOpenCanvas: () => void;
}

export interface MediaPlayerProps extends MediaFile {
  /** What it is called. */
  label?: string | undefined;
  /** Who is heard. */
  subtitle?: string | undefined;
  variant?: "podcast" | undefined;
  coverUrl?: string | undefined;
  inCanvas?: boolean | undefined;
  /** Called when its size is known. */
  onReady?: (() => void) | undefined;
}

import { changedFilesOfChat } from "../changes/file-changes.ts";
import type { ChangingChat } from "../changes/file-changes.ts";
import { resolveChatPath } from "../paths/workspace-paths.ts";
import { MediaAddresses } from "./media-addresses.ts";
import { ResourceCache } from "./resource-cache.ts";

const kibibyte = 1024;
const mebibyte = 1024 * kibibyte;

/** How long the chat view keeps most things, in milliseconds. */
export const cacheLifetime = 300_000;
/** How long it keeps images that it loaded by itself. */
export const directImageLifetime = 900_000;

/** Where and how a user plays a sound or film. */
export interface MediaPosition {
  time: number;
  rate: number;
  volume: number;
  muted: boolean;
  loop: boolean;
}

const textCost = (text: string) => 2 * text.length;

const disposeHooks = new Set<() => void>();

/** Calls `callback` whenever the caches of an identity end, for good: for modules that keep more. */
export function onChatViewCachesDisposed(callback: () => void): void {
  disposeHooks.add(callback);
}

/** What the chat view has loaded for one signed-in identity. */
export class ChatViewCaches {
  /** Whoever waited for a load looks here before using it. */
  active = true;
  readonly disposeListeners = new Set<() => void>();

  readonly images = new ResourceCache({ limit: 96, budget: 32 * mebibyte, weigh: textCost });
  readonly documents = new ResourceCache({ limit: 32, budget: 8 * mebibyte, weigh: textCost });
  readonly media = new MediaAddresses({
    limit: 24,
    budget: 48 * mebibyte,
    lifetime: cacheLifetime,
  });
  readonly waveforms = new ResourceCache({
    limit: 48,
    budget: 128 * kibibyte,
    weigh: (bars: readonly number[]) => 8 * bars.length,
  });
  readonly positions = new ResourceCache<MediaPosition>({
    limit: 64,
    budget: 8 * kibibyte,
    weigh: () => 64,
  });
  readonly dimensions = new ResourceCache({
    limit: 64,
    budget: 256 * kibibyte,
    weigh: (sizes: ReadonlyMap<string, unknown>) => 96 * sizes.size,
  });

  dispose(): void {
    this.active = false;
    for (const hook of disposeHooks) hook();
    const { images, documents, media, waveforms, positions, dimensions } = this;
    for (const cache of [images, documents, media, waveforms, positions, dimensions]) cache.clear();
    for (const listener of this.disposeListeners) listener();
    this.disposeListeners.clear();
  }
}

interface OpenChat {
  getSnapshot(): { chat?: (ChangingChat & { id: string }) | null | undefined };
}

/**
 * The key of what was loaded of a file. It changes with the file, as far as the open chat tells;
 * `variant` names something made of the file that doesn't.
 */
export function fileCacheKey(
  store: OpenChat,
  chatId: string,
  path: string,
  variant?: unknown,
): string {
  const { chat } = store.getSnapshot();
  const isOpen = chat?.id === chatId && !variant;
  const version = isOpen
    ? changedFilesOfChat(chat).get(resolveChatPath(path, chat.cwd))
    : undefined;
  return JSON.stringify([chatId, path, variant, version === null ? "deleted" : version]);
}

import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { useEffect, useId, useRef, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { isYouTube, seekUrl, tellsHeight, waitsForClick, withAutoplay } from "./embed-addresses.ts";
import { embedScopeOf } from "./embed-scope.ts";
import { readFrameNews } from "./frame-height.ts";
import { useProximity } from "./use-proximity.ts";
import { preconnectOrigin } from "./warm-up.ts";

/** A player that hasn't loaded after so many milliseconds never will. */
const longestLoading = 35_000;
/** What stands in for a player fades, in milliseconds. */
const fadeTime = 220;

interface Seek {
  seconds: number;
  /** Tells two wishes for one moment apart. */
  count: number;
}

export type EmbedCardState = ReturnType<typeof useEmbedCard>;

/** A failure that may be over at the next try. */
const isPassing = (code: number | undefined) =>
  code === undefined || code < 0 || code >= 500 || code === 429;

/** The way of a player from its place in a text to something that plays. */
export function useEmbedCard(embed: MediaEmbed, chatId: string, posterUrl: string | undefined) {
  const { store } = useWorkspace();
  const scope = embedScopeOf(store);
  const viewId = useId().replace(/[^\w-]/g, "");
  const card = useRef<HTMLSpanElement>(null);
  const frame = useRef<HTMLIFrameElement | null>(null);
  const isFilm = waitsForClick(embed);
  const isScripted = isYouTube(embed);

  const [started, setStarted] = useState(() =>
    isFilm ? scope.startOf(chatId, embed.embedUrl) : false,
  );
  const [seek, setSeek] = useState<Seek>();
  const [reloads, setReloads] = useState(0);
  const [grantedFor, setGrantedFor] = useState<string>();
  const [loadedFor, setLoadedFor] = useState<string>();
  const [settledFor, setSettledFor] = useState<string>();
  const [failedFor, setFailedFor] = useState<string>();
  const [retriedFor, setRetriedFor] = useState<string>();
  const [height, setHeight] = useState<number>();

  const isStarted = started !== undefined;
  const address = playerAddress(embed, {
    viewId,
    seek: isScripted ? undefined : seek,
    autoplay: isFilm && started === true,
  });
  const loadKey = `${address}:${reloads}`;
  const frameName = `zundra-media-${viewId}-${reloads}`;
  const isUnavailable = failedFor === address;
  const isLoaded = isStarted && loadedFor === loadKey;
  const mayLoad = isStarted && !isUnavailable && (isFilm || grantedFor === loadKey);
  const proximity = useProximity(card, !isLoaded && !isUnavailable);

  const start = (autoplay: boolean) => {
    preconnectOrigin(address);
    setFailedFor(undefined);
    setRetriedFor(undefined);
    if (!isFilm) return;
    scope.rememberStart(chatId, embed.embedUrl, autoplay);
    setStarted((known) => known === true || autoplay);
  };
  const reload = () => {
    setLoadedFor(undefined);
    setReloads((count) => count + 1);
  };
  const fail = (code?: number) => {
    if (isScripted) scope.players.fail(frameName);
    if (embed.platform === "bilibili" && isPassing(code) && retriedFor !== address) {
      setRetriedFor(address);
      reload();
      return;
    }
    scope.forgetStart(chatId, embed.embedUrl);
    setFailedFor(address);
  };
  const seekTo = (seconds: number) => {
    start(true);
    setSeek((before) => ({ seconds, count: (before?.count ?? 0) + 1 }));
    if (!isScripted) reload();
  };

  // What listens below calls the newest of these.
  const newest = useRef({ fail, seekTo, start });
  useEffect(() => {
    newest.current = { fail, seekTo, start };
  });

  useEffect(() => {
    if (proximity === "hidden" || isUnavailable) return;
    preconnectOrigin(isStarted ? address : posterUrl);
  }, [proximity, isUnavailable, isStarted, address, posterUrl]);

  const isWaiting = !isFilm && !isLoaded && !isUnavailable;
  const priority = { hidden: 0, near: 1, visible: 2 }[reloads > 0 || seek ? "visible" : proximity];
  const isSeen = priority > 0;
  const ticket = useRef({ priority });
  useEffect(() => {
    ticket.current.priority = priority;
    scope.scheduler.updatePriority(ticket.current, priority);
  }, [scope, priority]);
  useEffect(() => {
    if (!isWaiting || !isSeen) return undefined;
    const own = { priority: ticket.current.priority };
    ticket.current = own;
    scope.scheduler.request(own, { ...own, onGrant: () => setGrantedFor(loadKey) });
    return () => scope.scheduler.complete(own);
  }, [scope, isWaiting, isSeen, loadKey]);

  const loading = mayLoad && !isLoaded ? loadKey : undefined;
  useEffect(() => {
    if (loading === undefined) return undefined;
    const timer = setTimeout(() => newest.current.fail(), longestLoading);
    return () => clearTimeout(timer);
  }, [loading]);

  useEffect(() => {
    if (!isLoaded) return undefined;
    const timer = setTimeout(() => setSettledFor(loadKey), fadeTime);
    return () => clearTimeout(timer);
  }, [isLoaded, loadKey]);

  useEffect(() => {
    if (!tellsHeight(embed) || !mayLoad) return undefined;
    const hear = ({ source, origin, data }: MessageEvent) => {
      const isPlayer =
        source !== null &&
        source === frame.current?.contentWindow &&
        origin === new URL(address).origin;
      if (!isPlayer) return;
      const news = readFrameNews(embed, data, viewId);
      if (news.hasFailed) setFailedFor(address);
      if (news.height !== undefined) setHeight(news.height);
    };
    addEventListener("message", hear);
    return () => removeEventListener("message", hear);
  }, [embed, mayLoad, address, viewId]);

  useEffect(
    () =>
      store.api?.app?.onEmbedFailure?.(({ url, errorCode }) => {
        if (url === `zundra-media:${frameName}`) newest.current.fail(Number(errorCode));
      }),
    [store, frameName],
  );

  useEffect(() => {
    const { current } = card;
    const onSeek = (event: Event) => {
      const { seconds } = (event as CustomEvent<{ seconds?: unknown }>).detail ?? {};
      const isMoment = typeof seconds === "number" && Number.isFinite(seconds) && seconds >= 0;
      if (isMoment) newest.current.seekTo(seconds);
    };
    const onActivate = (event: Event) => {
      const { autoplay } = (event as CustomEvent<{ autoplay?: unknown }>).detail ?? {};
      newest.current.start(autoplay !== false);
    };
    current?.addEventListener("zundra:media-seek", onSeek);
    current?.addEventListener("zundra:media-activate", onActivate);
    return () => {
      current?.removeEventListener("zundra:media-seek", onSeek);
      current?.removeEventListener("zundra:media-activate", onActivate);
    };
  }, []);

  return {
    card,
    frame,
    frameName,
    address,
    loadKey,
    reloads,
    seek,
    height: height ?? embed.height,
    isFilm,
    isStarted,
    isLoaded,
    mayLoad,
    isUnavailable,
    /** What stands in for the player is still to be seen. */
    isCovered: !isUnavailable && settledFor !== loadKey,
    start,
    seekTo,
    fail: () => fail(),
    retry: () => {
      start(started === true);
      reload();
    },
    onLoad: () => setLoadedFor(loadKey),
  };
}

interface AddressOptions {
  viewId: string;
  seek: Seek | undefined;
  autoplay: boolean;
}

function playerAddress(embed: MediaEmbed, { viewId, seek, autoplay }: AddressOptions): string {
  const address = new URL(seek ? seekUrl(embed, seek.seconds) : embed.embedUrl);
  if (isYouTube(embed)) address.searchParams.set("enablejsapi", "1");
  if (embed.platform === "bluesky") address.searchParams.set("id", viewId);
  return autoplay ? withAutoplay(embed, address.href) : address.href;
}

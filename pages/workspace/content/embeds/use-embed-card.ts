import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { useEffect, useId, useReducer, useRef, useState } from "react";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { isYouTube, seekUrl, tellsHeight, waitsForClick, withAutoplay } from "./embed-addresses.ts";
import { embedScopeOf } from "./embed-scope.ts";
import { readFrameNews } from "./frame-height.ts";
import { newPlayer, nextPlayer } from "./player-steps.ts";
import type { EmbedPlayer } from "./player-steps.ts";
import { useProximity } from "./use-proximity.ts";
import { preconnectOrigin } from "./warm-up.ts";

/** A player that hasn't loaded after so many milliseconds never will. */
const longestLoading = 35_000;
/** What stands in for a player fades, in milliseconds. */
const fadeTime = 220;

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

  const [player, tell] = useReducer(nextPlayer, undefined, () =>
    newPlayer(isFilm, isFilm ? scope.startOf(chatId, embed.embedUrl) : undefined),
  );
  const [height, setHeight] = useState<number>();

  const { step, seek, reloads } = player;
  const address = playerAddress(embed, player, viewId);
  const loadKey = `${address}:${reloads}`;
  const frameName = `zundra-media-${viewId}-${reloads}`;
  const hasFrame = step === "loading" || step === "uncovered" || step === "shown";

  const remember = (autoplay: boolean) => {
    preconnectOrigin(address);
    if (isFilm) scope.rememberStart(chatId, embed.embedUrl, autoplay);
  };
  const start = (autoplay: boolean) => {
    remember(autoplay);
    tell({ type: "start", autoplay });
  };
  const seekTo = (seconds: number) => {
    remember(true);
    tell({ type: "seek", seconds, needsReload: !isScripted });
  };
  const retry = () => {
    remember(player.autoplay);
    tell({ type: "retry" });
  };
  const fail = (code?: number) => {
    if (isScripted) scope.players.fail(frameName);
    const mayPass = embed.platform === "bilibili" && isPassing(code);
    if (!mayPass || player.hasRetried) scope.forgetStart(chatId, embed.embedUrl);
    tell({ type: "fail", mayPass });
  };

  // What listens below calls the newest of these.
  const newest = useRef({ fail, seekTo, start });
  useEffect(() => {
    newest.current = { fail, seekTo, start };
  });

  const isWaiting = step === "queued" || step === "loading";
  const proximity = useProximity(card, isWaiting || step === "offered");
  const wanted = step === "offered" ? posterUrl : address;
  useEffect(() => {
    if (proximity !== "hidden" && step !== "failed") preconnectOrigin(wanted);
  }, [proximity, step, wanted]);

  const priority = { hidden: 0, near: 1, visible: 2 }[reloads > 0 || seek ? "visible" : proximity];
  const ticket = useRef({ priority });
  useEffect(() => {
    ticket.current.priority = priority;
    scope.scheduler.updatePriority(ticket.current, priority);
  }, [scope, priority]);
  const inLine = isWaiting && !isFilm && priority > 0 ? loadKey : undefined;
  useEffect(() => {
    if (inLine === undefined) return undefined;
    const own = { priority: ticket.current.priority };
    ticket.current = own;
    scope.scheduler.request(own, { ...own, onGrant: () => tell({ type: "turn" }) });
    return () => scope.scheduler.complete(own);
  }, [scope, inLine]);

  const loading = step === "loading" ? loadKey : undefined;
  useEffect(() => {
    if (loading === undefined) return undefined;
    const timer = setTimeout(() => newest.current.fail(), longestLoading);
    return () => clearTimeout(timer);
  }, [loading]);

  useEffect(() => {
    if (step !== "uncovered") return undefined;
    const timer = setTimeout(() => tell({ type: "settle" }), fadeTime);
    return () => clearTimeout(timer);
  }, [step]);

  useEffect(() => {
    if (!tellsHeight(embed) || !hasFrame) return undefined;
    const hear = ({ source, origin, data }: MessageEvent) => {
      const isPlayer =
        source !== null &&
        source === frame.current?.contentWindow &&
        origin === new URL(address).origin;
      if (!isPlayer) return;
      const news = readFrameNews(embed, data, viewId);
      if (news.hasFailed) tell({ type: "fail", mayPass: false });
      if (news.height !== undefined) setHeight(news.height);
    };
    addEventListener("message", hear);
    return () => removeEventListener("message", hear);
  }, [embed, hasFrame, address, viewId]);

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
    player,
    hasFrame,
    height: height ?? embed.height,
    start,
    seekTo,
    retry,
    fail: () => fail(),
    onLoad: () => tell({ type: "load" }),
  };
}

function playerAddress(embed: MediaEmbed, player: EmbedPlayer, viewId: string): string {
  const isScripted = isYouTube(embed);
  const { autoplay, seek } = player;
  const address = new URL(seek && !isScripted ? seekUrl(embed, seek.seconds) : embed.embedUrl);
  if (isScripted) address.searchParams.set("enablejsapi", "1");
  if (embed.platform === "bluesky") address.searchParams.set("id", viewId);
  return autoplay ? withAutoplay(embed, address.href) : address.href;
}

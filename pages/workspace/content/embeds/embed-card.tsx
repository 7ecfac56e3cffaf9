import type { MediaEmbed } from "@zundra/protocol/media-embeds";
import { recordsIn } from "@zundra/protocol/values";
import { useEffect } from "react";
import type { MouseEvent } from "react";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { ReadingText } from "../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ArtifactOpenButton } from "../artifact-open-button.tsx";
import { useLinkOpener } from "../use-link-opener.ts";
import { canSeek, embedPosters, isYouTube, youTubeSignInUrl } from "./embed-addresses.ts";
import { EmbedFacade, EmbedSkeleton } from "./embed-facade.tsx";
import { OfficialEmbedFrame } from "./official-embed-frame.tsx";
import { frameSandbox } from "./parked-players.ts";
import { useEmbedCard } from "./use-embed-card.ts";
import type { EmbedCardState } from "./use-embed-card.ts";
import { preconnectOrigin } from "./warm-up.ts";
import "./embed-card.css";

type Fields = Record<string, unknown>;

export interface EmbedCardProps {
  embed: MediaEmbed;
  chatId: string;
  title?: string | undefined;
  author?: string | undefined;
  thumbnailUrl?: string | undefined;
  /** "3:20" or seconds */
  duration?: unknown;
  /** Moments of a film, each with what happens there. */
  timeline?: unknown;
  topComments?: unknown;
}

const textIn = (...values: unknown[]): string =>
  (values.find((value) => typeof value === "string" && value.trim() !== "") as string) ?? "";
const unlessAddress = (text = "") => (/^https?:\/\//.test(text.trim()) ? "" : text.trim());

/** As `data-embed-state` tells it to styles and to what looks for a player. */
const stateNames = {
  offered: "facade",
  queued: "loading",
  loading: "loading",
  uncovered: "ready",
  shown: "ready",
  failed: "unavailable",
};

/** The official player of a film, a song or a post. */
export function EmbedCard(props: EmbedCardProps) {
  return <Card key={props.embed.embedUrl} {...props} />;
}

function Card(props: EmbedCardProps) {
  const { embed, chatId } = props;
  const title = unlessAddress(props.title);
  const state = useEmbedCard(embed, chatId, embedPosters(embed, props.thumbnailUrl)[0]);
  usePlayerLinks(embed, chatId, title, state);

  const { step } = state.player;
  const isUnavailable = step === "failed";
  const shape = embed.aspectRatio === "9:16" ? "is-vertical" : "is-widescreen";
  const classes = [
    "official-embed-card",
    `is-${embed.platform}`,
    `is-kind-${embed.kind}`,
    embed.aspectRatio || embed.kind === "video" ? shape : "",
    isUnavailable ? "is-unavailable" : "",
  ];
  return (
    <span
      ref={state.card}
      className={classes.filter(Boolean).join(" ")}
      data-platform={embed.platform}
      data-media-key={embed.key}
      data-embed-state={stateNames[step]}
    >
      {isUnavailable ? (
        <Unavailable title={title || embed.platformLabel} />
      ) : (
        <Player {...props} title={title} state={state} />
      )}
      <Footer {...props} title={title} state={state} />
      <Comments comments={recordsIn(props.topComments)} />
    </span>
  );
}

function Unavailable({ title }: { title: string }) {
  const { t } = useTranslation();
  return (
    <output className="official-embed-unavailable">
      <Icon name="globe" />
      <bdi>{title}</bdi>
      <small>{t("media.embedUnavailable")}</small>
    </output>
  );
}

type PartProps = EmbedCardProps & { title: string; state: EmbedCardState };

function Player({ embed, chatId, title, state, ...about }: PartProps) {
  const { player, hasFrame, address, frameName } = state;
  const { step, isFilm } = player;
  const label = title || embed.platformLabel;
  const style = state.height ? { height: state.height } : undefined;
  const cover =
    step === "shown" ? null : isFilm ? (
      <EmbedFacade
        embed={embed}
        title={title}
        thumbnailUrl={about.thumbnailUrl}
        author={unlessAddress(about.author)}
        duration={about.duration}
        frameName={frameName}
        isStarting={step === "loading"}
        isReady={step === "uncovered"}
        onWarmUp={() => preconnectOrigin(address)}
        onStart={() => state.start(true)}
      />
    ) : (
      <EmbedSkeleton embed={embed} isReady={step === "uncovered"} />
    );
  if (hasFrame && isYouTube(embed)) {
    return (
      <OfficialEmbedFrame
        chatId={chatId}
        source={embed.embedUrl}
        src={address}
        reloads={player.reloads}
        name={frameName}
        title={label}
        allow={embed.allow ?? ""}
        seek={player.seek}
        frameRef={state.frame}
        className="official-embed-frame-wrap"
        style={style}
        overlay={cover}
        onLoad={state.onLoad}
        onError={state.fail}
      />
    );
  }
  return (
    <span className="official-embed-frame-wrap" style={style}>
      {hasFrame && (
        <iframe
          key={state.loadKey}
          ref={state.frame}
          className="official-embed-iframe"
          src={address}
          name={frameName}
          title={label}
          sandbox={frameSandbox}
          allow={embed.allow}
          allowFullScreen
          referrerPolicy="strict-origin-when-cross-origin"
          onLoad={state.onLoad}
          onError={state.fail}
        />
      )}
      {cover}
    </span>
  );
}

/** Links that the player tries to open go where all links of the chat go. */
function usePlayerLinks(
  embed: MediaEmbed,
  chatId: string,
  title: string,
  { frame, frameName }: EmbedCardState,
): void {
  const { store } = useWorkspace();
  const open = useLinkOpener(chatId, title || embed.platformLabel);
  useEffect(
    () =>
      store.api?.app?.onEmbedOpenLink?.((link) => {
        if (link.frameName !== frameName) return;
        if (!isYouTube(embed)) {
          open(link.url);
          return;
        }
        const pause = JSON.stringify({ event: "command", func: "pauseVideo", args: [] });
        frame.current?.contentWindow?.postMessage(pause, new URL(embed.embedUrl).origin);
        open(youTubeSignInUrl(link.url, embed.url));
      }),
    [store, frame, frameName, open, embed],
  );
}

const mostMoments = 12;

function momentsOf({ embed, timeline }: EmbedCardProps) {
  if (!canSeek(embed)) return [];
  return recordsIn(timeline)
    .map((entry) => ({
      time: textIn(entry.timestamp, entry.time),
      seconds: Number(entry.seconds ?? Number.NaN),
      topic: textIn(entry.topic, entry.label),
      summary: textIn(entry.summary),
    }))
    .filter(({ time, seconds }) => time !== "" && Number.isFinite(seconds) && seconds >= 0)
    .slice(0, mostMoments);
}

function Footer(props: PartProps) {
  const { embed, state } = props;
  const { t } = useTranslation();
  const { player, seekTo } = state;
  const isUnavailable = player.step === "failed";
  const moments = isUnavailable ? [] : momentsOf(props);
  const hasActions = !isYouTube(embed) || isUnavailable;
  if (moments.length === 0 && !hasActions) return null;
  return (
    <span className="official-embed-footer">
      {moments.length > 0 && (
        <span
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- it may stand in a paragraph
          role="group"
          className="official-embed-times"
          aria-label={t("media.embedTimestamps")}
        >
          {moments.map(({ time, seconds, topic, summary }) => (
            <button
              key={`${seconds} ${time}`}
              type="button"
              className={
                player.seek?.seconds === seconds
                  ? "official-embed-time-pill media-timestamp is-active"
                  : "official-embed-time-pill media-timestamp"
              }
              data-tooltip={summary || topic || undefined}
              onClick={() => seekTo(seconds)}
            >
              <Icon name="clock" />
              {time} <bdi>{topic}</bdi>
            </button>
          ))}
        </span>
      )}
      {hasActions && <SourceActions {...props} />}
    </span>
  );
}

function SourceActions({ embed, chatId, title, state }: PartProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const open = useLinkOpener(chatId, title || embed.platformLabel);
  const label = t("media.openOn", { platform: embed.platformLabel });
  const openOutside = (event: MouseEvent) => {
    event.preventDefault();
    const opened = store.api?.app?.openExternal?.(embed.url);
    void opened?.catch((error: unknown) => store.notices.notifyError(error));
  };
  return (
    <span className="official-embed-source">
      {state.player.step === "failed" && (
        <IconButton icon="refresh" label={t("media.embedRetry")} onClick={state.retry} />
      )}
      {!isYouTube(embed) && (
        <ArtifactOpenButton label={t("canvas.openInCanvas")} onClick={() => open(embed.url)} />
      )}
      <a
        className="icon-button"
        href={embed.url}
        aria-label={label}
        data-tooltip={label}
        onClick={openOutside}
      >
        <Icon name="arrowUpRight" />
      </a>
    </span>
  );
}

const mostComments = 8;

function Comments({ comments }: { comments: readonly Fields[] }) {
  const { t } = useTranslation();
  const shown = comments
    .filter(({ content, text }) => typeof (content ?? text) === "string")
    .slice(0, mostComments);
  if (shown.length === 0) return null;
  return (
    <details className="official-embed-comments">
      <summary>
        <Icon name="chevronDown" className="fold" />
        {t("media.embedComments", { count: shown.length })}
      </summary>
      <ul>
        {shown.map(({ author, content, text }, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- comments have no other name
          <li key={index}>
            {textIn(author) && <strong>{textIn(author)}</strong>}{" "}
            <ReadingText text={textIn(content, text)} />
          </li>
        ))}
      </ul>
    </details>
  );
}

import { clockText } from "@zundra/protocol/clock-text";
import { foundMediaOf } from "@zundra/protocol/tool-finds/media";
import { isRecord } from "@zundra/protocol/values";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { activityState } from "../../../content/turn-text.ts";
import type { ActivityState } from "../../../content/turn-text.ts";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { firstText, parseToolCall } from "../../../facts/tools/tool-call.ts";
import { useTranslation } from "../../../store/language.tsx";
import type { CardItem } from "../card-call.ts";
import { toldError } from "../failure-of.ts";
import { MediaHit } from "../media/media-hit.tsx";
import { recordsIn } from "../media/media-result.ts";
import type { Fields, MediaResult } from "../media/media-result.ts";
import { useMediaResult } from "../media/turn-media.ts";
import { compactCount } from "../parts/compact-count.ts";
import { Folded } from "../parts/folded.tsx";
import { ActivityRow } from "../row/activity-row.tsx";
import { SourceChip } from "../sources/source-chips.tsx";
import { searchFailureText } from "../tool-failures.ts";
import type { ToolRowProps } from "../tool-row-props.ts";
import {
  dateText,
  decodedText,
  foundMedia,
  outsideAddress,
  platformLabel,
} from "./media-entries.ts";
import type { FoundEntry } from "./media-entries.ts";
import { mediaSearchKind } from "./media-search-kind.ts";
import { SearchNote, SearchProgressNote, SearchQueriesSection } from "./search-parts.tsx";

type Kind = "video" | "audio";

/** How a search went; one that ended well may still tell of an error. */
export function searchState(item: CardItem, media: MediaResult): ActivityState {
  const state = activityState(item);
  const hasError = Boolean(media.error ?? structuredContentOf(item.result)?.error);
  return state === "done" && hasError ? "failed" : state;
}

interface HitProps {
  found: FoundEntry;
  kind: Kind;
  chatId: string;
  onImageLoad?: (() => void) | undefined;
}

/** A film or a song in the list of what was found. */
function Hit({ found, kind, chatId, onImageLoad }: HitProps) {
  const { t } = useTranslation();
  const { entry, url, platform } = found;
  const media = foundMediaOf(entry);
  const title = decodedText(media.title) || platform;
  const open = useLinkOpener(chatId, title);
  const creator = decodedText(media.author);
  const duration = media.durationSeconds ? clockText(media.durationSeconds) : "";
  const views = compactCount(media.metrics?.views);
  const isPreview = isRecord(entry.playback) && entry.playback.kind === "preview";
  const facts =
    kind === "video"
      ? [
          creator,
          platform,
          dateText(media.publishedAt),
          views && t("search.videoViews", { count: views }),
        ]
      : [
          platform,
          creator,
          decodedText(media.album),
          duration,
          isPreview && t("search.mediaPreview"),
        ];
  return (
    <MediaHit
      thumbnail={media.thumbnailUrl}
      duration={duration}
      address={url}
      onOpen={() => open(url)}
      facts={[...new Set(facts)]}
      {...{ chatId, kind, title, onImageLoad }}
    />
  );
}

/** What one should know of a search of films or music, by text key. */
function* notesOf(media: MediaResult, kind: Kind, isEmpty: boolean): Generator<string> {
  const isVideo = kind === "video";
  if (isEmpty) {
    if (!isVideo) yield "search.noVerifiedAudio";
    else if (media.emptyReason === "no-matching-videos") yield "search.noMatchingVideos";
    else yield "search.noVerifiedVideos";
  }
  if (media.partialFailure === true) {
    const isUnverified = media.emptyReason === "unverified-sources";
    yield isUnverified ? "search.videoSourcesUnverified" : "search.videoSearchIncomplete";
  }
  if (media.reviewWarning) yield "search.videoReviewIncomplete";
}

/** A search for films or music, or the look at a single link. */
export function MediaSearchRow({ item, chatId, onImageLoad }: ToolRowProps) {
  const kind = mediaSearchKind(item) ?? "video";
  const { t } = useTranslation();
  const media = useMediaResult(item);
  const { args } = parseToolCall(item);
  const state = searchState(item, media);
  const [isDone, isRunning] = [state === "done", state === "running"];
  const query = firstText([args.query, args.Query, media.query]);
  const link = /^https?:\/\/\S+$/i.test(query) ? outsideAddress(query) : undefined;

  const list = kind === "video" ? media.videos : media.tracks;
  const found = foundMedia(list);
  const repeated = Number(media.repeatedCount) || 0;
  const isIncomplete = isDone && media.partialFailure === true;
  const isEmpty = isDone && !isIncomplete && repeated === 0 && list?.length === 0;
  const isMissing = isDone && !Array.isArray(list);
  const { analysisStatus } = media;
  const hasNoAnalysis = isDone && (analysisStatus === "failed" || analysisStatus === "unavailable");
  const isPartial = isIncomplete || hasNoAnalysis || isMissing || Boolean(media.reviewWarning);

  const action = link ? "mediaLink" : `${kind}Search`;
  const progress = isRunning ? firstText([media.progressNote, item.progressNote]) : "";
  const only = link && found.length === 1 ? decodedText(found[0]?.entry.title) : "";
  const hasFailed = state === "failed" || (state === "declined" && Boolean(item.error));
  const error = toldError(media.error ?? structuredContentOf(item.result)?.error);
  const isRanked = isRecord(media.retrieval) && Boolean(media.retrieval.ranking);
  const platform = platformLabel(args.platform);
  const isGoogle = media.source === "gemini" && !link;
  return (
    <ActivityRow
      id={item.id}
      icon={kind === "video" ? "film" : "audio"}
      title={t(`toolAction.${isRunning ? "running." : ""}${action}`)}
      subtitle={progress || (link ? only || sourceHostName(link) : query)}
      meta={found.length > 0 && t(`search.${kind}Count`, { count: found.length })}
      status={isEmpty ? "empty" : isDone && isPartial ? "partial" : state}
      className="activity-search activity-media-search"
    >
      {(query || platform || isGoogle) && (
        <SearchQueriesSection
          queries={query ? [query] : []}
          domain={platform}
          googleSearch={isGoogle}
          checkedLink={
            link && (
              <SourceChip source={{ label: sourceHostName(link), url: link }} chatId={chatId} />
            )
          }
        />
      )}
      {isRunning && <SearchProgressNote payload={media} />}
      {hasFailed && (
        <p className="activity-alert" role="alert">
          {searchFailureText(item, error, t, link ? "lookup" : "discovery")}
        </p>
      )}
      {isDone &&
        [...notesOf(media, kind, isEmpty)].map((key) => (
          <SearchNote key={key} isWarning={!isEmpty}>
            {t(key)}
          </SearchNote>
        ))}
      {repeated > 0 && <SearchNote>{t("search.repeatedResults", { count: repeated })}</SearchNote>}
      {isDone && !isEmpty && !isIncomplete && repeated === 0 && found.length === 0 && (
        <SearchNote isWarning>{t("search.mediaResultsUnavailable")}</SearchNote>
      )}
      {found.length > 0 && (
        <article className="detail-card" aria-label={t(`search.${kind}Results`)}>
          {found.map((hit) => (
            <Hit key={hit.key} found={hit} {...{ kind, chatId, onImageLoad }} />
          ))}
        </article>
      )}
      {kind === "video" && isRanked && found.length > 1 && (
        <SearchNote>{t("search.videoRanking")}</SearchNote>
      )}
      {kind === "video" && <OtherVideos videos={recordsIn(media.otherVideos)} />}
      {hasNoAnalysis && <SearchNote isWarning>{t("search.videoAnalysisUnavailable")}</SearchNote>}
      <VideoAnalysis media={media} chatId={chatId} />
    </ActivityRow>
  );
}

function OtherVideos({ videos }: { videos: readonly Fields[] }) {
  const { t } = useTranslation();
  if (videos.length === 0) return null;
  return (
    <Folded title={t("search.videoOtherCandidates")}>
      <ul className="other-videos">
        {videos.map(({ title, url, assessment }, index) => (
          // oxlint-disable-next-line react/no-array-index-key -- films may lack an address
          <li key={index}>
            <bdi>{decodedText(title, url)}</bdi>{" "}
            <span>{isRecord(assessment) && firstText([assessment.explanation])}</span>
          </li>
        ))}
      </ul>
    </Folded>
  );
}

const analysisMark = "Video analysis: ";

/** What a model saw in the films. */
function VideoAnalysis({ media, chatId }: { media: MediaResult; chatId: string }) {
  const { t } = useTranslation();
  if (media.analysisStatus !== "completed") return null;
  const text = firstText([media.text]);
  const start = text.indexOf(`\n\n${analysisMark}`);
  const told = start < 0 ? "" : text.slice(start + 2 + analysisMark.length);
  const summary = firstText([media.analysisSummary]) || told;
  if (!summary) return null;
  return (
    <div>
      <p className="search-heading">{t("search.videoAnalysis")}</p>
      <Markdown text={summary} chatId={chatId} linksOnly friendlyTools />
    </div>
  );
}

import type { Translate } from "@zundra/localization/strings";
import { dedupeImages } from "@zundra/protocol/media-results";
import { isRecord } from "@zundra/protocol/values";
import { decodeEntities } from "@zundra/protocol/html-entities";
import { useTranslation } from "../../../store/language.tsx";
import { firstText, parseToolCall, shortToolName } from "../../../facts/tools/tool-call.ts";
import { toldError } from "../failure-of.ts";
import { MediaGallery } from "../media/media-gallery.tsx";
import { recordsIn } from "../media/media-result.ts";
import type { Fields, MediaResult } from "../media/media-result.ts";
import { useMediaResult } from "../media/turn-media.ts";
import { RememberedFold } from "../parts/folded.tsx";
import { ActivityRow } from "../row/activity-row.tsx";
import { useRowAround } from "../row/row-open.ts";
import { sourceCollector } from "../../../facts/links/source-collector.ts";
import { SourcePagesSection } from "../sources/source-chips.tsx";
import { searchFailureText, toolFailureText } from "../tool-failures.ts";
import type { ToolRowProps } from "../tool-row-props.ts";
import { searchState } from "./media-search-row.tsx";
import { SearchNote, SearchProgressNote, SearchQueriesSection } from "./search-parts.tsx";

function failureText(item: ToolRowProps["item"], media: MediaResult, t: Translate): string {
  const error = toldError(media.error);
  if (error?.code === "no-verified-images") return t("search.noVerifiedImages");
  return error
    ? searchFailureText(item, error, t)
    : toolFailureText(item.error ?? item.result, t, parseToolCall(item).rawName);
}

/** What one should know of a search for pictures, by text key; the first says that it is no fault. */
function notesOf(media: MediaResult, images: number, others: number): [string, boolean][] {
  const { reviewWarning, recoveryWarning, emptyReason } = media;
  const notes: [string, boolean][] = [];
  if (reviewWarning) {
    const isOff = reviewWarning === "unavailable";
    notes.push([isOff ? "search.imageReviewUnavailable" : "search.imageReviewIncomplete", true]);
  }
  if (recoveryWarning) notes.push(["search.imageRecoveryIncomplete", true]);
  if (!Array.isArray(media.images)) notes.push(["search.mediaResultsUnavailable", true]);
  else if (images === 0 && others > 0 && !reviewWarning) {
    notes.push(["search.imageNoRecommendations", false]);
  } else if (images + others === 0 && !media.repeatedCount) {
    const isUnfitting = emptyReason === "no-matching-images";
    notes.push([isUnfitting ? "search.noMatchingImages" : "search.noVerifiedImages", false]);
  }
  return notes;
}

/** A search for pictures, with those that it recommends. */
export function ImageSearchRow({ item, chatId, onImageLoad }: ToolRowProps) {
  const { t } = useTranslation();
  const media = useMediaResult(item);
  const { args } = parseToolCall(item);
  const state = searchState(item, media);
  const [isDone, isRunning] = [state === "done", state === "running"];
  const query = firstText([args.query, args.Query, media.query]);
  const images = dedupeImages(recordsIn(media.images));
  const others = dedupeImages(recordsIn(media.otherImages), images);
  const hasFailed = state === "failed" || (state === "declined" && Boolean(item.error));

  const { sources, addSource } = sourceCollector();
  for (const { title, sourceUrl, pageUrl } of images) {
    addSource(decodeEntities(firstText([title])), firstText([sourceUrl, pageUrl]));
  }
  const repeated = Number(media.repeatedCount) || 0;
  const isList = Array.isArray(media.images);
  const isEmpty = isDone && repeated === 0 && isList && images.length + others.length === 0;
  const isPartial = isDone && (Boolean(media.reviewWarning ?? media.recoveryWarning) || !isList);
  const progress = isRunning ? firstText([media.progressNote, item.progressNote]) : "";
  const hasBody = Boolean(query) || hasFailed || images.length + others.length > 0;
  return (
    <ActivityRow
      id={item.id}
      icon="image"
      title={t(`toolAction.${isRunning ? "running." : ""}imageSearch`)}
      subtitle={progress || query}
      meta={isList && t("search.imageRecommendedCount", { count: images.length })}
      status={isEmpty ? "empty" : isPartial ? "partial" : state}
      className="activity-search"
    >
      {hasBody && (
        <>
          {query && (
            <SearchQueriesSection queries={[query]} googleSearch={media.source === "gemini"} />
          )}
          {isRunning && <SearchProgressNote payload={media} />}
          {hasFailed && (
            <p className="activity-alert" role="alert">
              {failureText(item, media, t)}
            </p>
          )}
          {repeated > 0 && (
            <SearchNote>{t("search.repeatedResults", { count: repeated })}</SearchNote>
          )}
          {isDone &&
            notesOf(media, images.length, others.length).map(([key, isWarning]) => (
              <SearchNote key={key} isWarning={isWarning}>
                {t(key)}
              </SearchNote>
            ))}
          <ImageCandidatesSection
            {...{ images, chatId, onImageLoad }}
            otherImages={others}
            pending={isRunning}
          />
          <SourcePagesSection sources={sources} chatId={chatId} />
          <ImageStatistics media={media} recommended={images.length} />
        </>
      )}
    </ActivityRow>
  );
}

interface ImageCandidatesProps {
  images: readonly Fields[];
  otherImages: readonly Fields[];
  chatId: string;
  /** The search goes on, so that none can be recommended yet. */
  pending: boolean;
  onImageLoad?: (() => void) | undefined;
}

/** Pictures that were found: the recommended ones, and the others for whoever wants to see them. */
export function ImageCandidatesSection(props: ImageCandidatesProps) {
  const { images, otherImages, pending, ...place } = props;
  const { t } = useTranslation();
  const { detailId } = useRowAround();
  const isEarly = pending && images.length === 0;
  return (
    <>
      {images.length > 0 && (
        <article aria-label={t("search.recommendedImages")}>
          <MediaGallery images={images} {...place} />
        </article>
      )}
      {isEarly && otherImages.length > 0 && (
        <article aria-label={t("search.imageCandidates")}>
          <MediaGallery images={otherImages} {...place} />
        </article>
      )}
      {!isEarly && otherImages.length > 0 && (
        <RememberedFold
          id={`image-candidates:${detailId}`}
          title={t("search.otherImages", { count: otherImages.length })}
        >
          <MediaGallery images={otherImages} {...place} />
        </RememberedFold>
      )}
    </>
  );
}

interface Statistic {
  key: string;
  count: unknown;
  /** Shown also when there were none. */
  isMain?: boolean;
  tooltip?: string;
}

const mebibyte = 1024 * 1024;

const number = (value: unknown) => (typeof value === "number" ? value : 0);
const size = (bytes: unknown) => ({ size: number(bytes) / mebibyte });

function statisticsOf(retrieval: Fields, recommended: number, t: Translate): Statistic[] {
  const { duplicateUrls, duplicateFiles, duplicateVisuals } = retrieval;
  const { countLimited, sizeLimited, byteLimited, limited } = retrieval;
  const limits: Fields = isRecord(retrieval.limits) ? retrieval.limits : {};
  const isDetailed = typeof duplicateUrls === "number" && typeof duplicateFiles === "number";
  const duplicates = {
    urls: number(duplicateUrls),
    files: number(duplicateFiles),
    visuals: number(duplicateVisuals),
  };
  const duplicatesKey =
    typeof duplicateVisuals === "number"
      ? "search.imageVisualDuplicatesDetail"
      : isDetailed
        ? "search.imageDuplicatesDetail"
        : "search.imageDuplicatesHint";
  const isSplit = [countLimited, sizeLimited, byteLimited].some(
    (count) => typeof count === "number",
  );
  const overLimit: Statistic[] = isSplit
    ? [
        {
          key: "CountLimited",
          count: countLimited,
          tooltip: t("search.imageCountLimitHint", { count: number(limits.candidates) }),
        },
        {
          key: "SizeLimited",
          count: sizeLimited,
          tooltip: t("search.imageFileLimitHint", size(limits.imageBytes)),
        },
        {
          key: "ByteLimited",
          count: byteLimited,
          tooltip: t("search.imageBatchLimitHint", size(limits.totalBytes)),
        },
      ]
    : [{ key: "Limited", count: limited, tooltip: t("search.imageLegacyLimitHint") }];
  return [
    { key: "Found", count: retrieval.candidates, isMain: true },
    { key: "Downloaded", count: retrieval.downloaded, isMain: true },
    { key: "Recommended", count: recommended, isMain: true },
    { key: "Unavailable", count: retrieval.unavailable },
    { key: "Duplicates", count: retrieval.duplicates, tooltip: t(duplicatesKey, duplicates) },
    ...overLimit,
  ];
}

/** What became of all that was found. */
function ImageStatistics({ media, recommended }: { media: MediaResult; recommended: number }) {
  const { t } = useTranslation();
  if (!isRecord(media.retrieval)) return null;
  const shown = statisticsOf(media.retrieval, recommended, t).filter(
    ({ count, isMain }) => typeof count === "number" && (isMain ? count >= 0 : count > 0),
  );
  return (
    <dl className="search-statistics" aria-label={t("search.imageStats")}>
      {shown.map(({ key, count, tooltip }) => (
        <div key={key} data-tooltip={tooltip}>
          <dt>{t(`search.imageStats${key}`)}</dt>
          <dd>{String(count)}</dd>
        </div>
      ))}
    </dl>
  );
}

export const isImageSearch = (item: ToolRowProps["item"]): boolean =>
  /(?:^|[_.:/])search[._-]?images$/i.test(shortToolName(parseToolCall(item).rawName)) ||
  (isRecord(item.mediaResult) && item.mediaResult.tool === "search_images");

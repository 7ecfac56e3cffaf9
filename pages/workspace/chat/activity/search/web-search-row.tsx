import { toolBillingLabels } from "@zundra/protocol/agents";
import { isRecord } from "@zundra/protocol/values";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { activityState } from "../../../content/turn-text.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useTranslation } from "../../../store/language.tsx";
import { documentLanguage } from "../../../store/page/language-preference.ts";
import { failureOf, toldError } from "../failure-of.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields, MediaResult } from "../media/media-result.ts";
import { useMediaResult } from "../media/turn-media.ts";
import { PlacesSearchSection } from "../places/places-section.tsx";
import { cleanPlaceTitle, mergePlaces } from "../places/places.ts";
import { ActivityRow } from "../row/activity-row.tsx";
import { SourcePagesSection } from "../sources/source-chips.tsx";
import { searchFailureText } from "../tool-failures.ts";
import type { ToolRowProps } from "../tool-row-props.ts";
import { commentsOf } from "../web/comments.tsx";
import { CommunitySourceCard } from "../web/community-source-card.tsx";
import {
  SearchNote,
  SearchProgressNote,
  SearchQueriesSection,
  SearchResultDetails,
} from "./search-parts.tsx";
import { isPlacesSearch, searchQueriesOf } from "./search-queries.ts";

const googleBillings = new Set<unknown>([
  toolBillingLabels["google-api"],
  toolBillingLabels["zundra-credits"],
  toolBillingLabels["google-subscription"],
]);

function usedTools(media: MediaResult, isPlaces: boolean) {
  const used: unknown[] = Array.isArray(media.usedTools) ? media.usedTools : [];
  const isPaidSearch = !isPlaces && media.source === "gemini" && googleBillings.has(media.billing);
  return {
    googleSearch: used.includes("google_search") || isPaidSearch,
    googleMaps: isPlaces && (mergePlaces(media.places).length > 0 || used.includes("google_maps")),
  };
}

const hasValues = (value: unknown) => isRecord(value) && Object.keys(value).length > 0;

/** Whether there is more to say of a source than that it exists. */
function isTold(source: Fields): boolean {
  const { contextEvidence, textSnippet, snippet, summary, retrievalStatus } = source;
  return (
    firstText([contextEvidence, textSnippet, snippet, summary]) !== "" ||
    Boolean(retrievalStatus) ||
    commentsOf(source).length > 0 ||
    hasValues(source.metrics) ||
    hasValues(source.stats)
  );
}

const isDiscussed = ({ platform, metrics, stats, topComments, comments }: Fields): boolean =>
  [platform !== "web" && platform, metrics, stats, topComments, comments].some(Boolean);

function richSources({ sources, enriched }: MediaResult): Fields[] {
  const found = [...recordsIn(sources).filter(isDiscussed), ...recordsIn([enriched].flat())];
  const byAddress = new Map(found.map((source) => [firstText([source.url]), source]));
  byAddress.delete("");
  return [...byAddress.values()].filter(isTold);
}

/** A search in the web or on a map, and what came of it. */
export function WebSearchRow({ item, chatId }: ToolRowProps) {
  const { t } = useTranslation();
  const media = useMediaResult(item);
  const state = activityState(item);
  const isPlaces = isPlacesSearch(item);
  const { queries, domain, sources, summaryText } = searchQueriesOf(item, media, t);
  const places = isPlaces
    ? mergePlaces(media.places).filter((place) => cleanPlaceTitle(place) !== "")
    : [];
  const placePages = new Set(places.map(({ mapsUrl }) => mapsUrl));
  const pages = sources.filter(({ url }) => !placePages.has(url));
  const rich = richSources(media);
  const isUnavailable = !isPlaces && !summaryText && pages.length === 0 && rich.length === 0;
  const isPartial = state === "done" && (media.partialFailure === true || isUnavailable);
  const used = usedTools(media, isPlaces);
  const isRunning = state === "running";

  const titleKey = isPlaces ? "placesSearch" : "webSearch";
  const failure = failureOf(item);
  const progress = isRunning ? firstText([media.progressNote, item.progressNote]) : "";
  const asked =
    queries.length > 1 ? t("search.queryCount", { count: queries.length }) : (queries[0] ?? domain);
  const pageCount =
    pages.length > 0 &&
    `${t("search.sourcePages")} · ${pages.length.toLocaleString(documentLanguage())}`;
  const isNoPlace = isPlaces && media.groundingStatus === "no-places";
  const isIncomplete =
    isPlaces && recordsIn(media.contextPages).some(({ status }) => status !== "success");
  return (
    <ActivityRow
      id={item.id}
      icon={isPlaces ? "mapPin" : "search"}
      title={
        isPlaces || isRunning
          ? t(`toolAction.${isRunning ? "running." : ""}${titleKey}`)
          : t("operation.search")
      }
      subtitle={progress || asked}
      meta={
        <>
          {places.length > 0 && <span>{t("search.placeCount", { count: places.length })}</span>}
          {pageCount && <span>{pageCount}</span>}
        </>
      }
      status={isPartial ? "partial" : state}
      className="activity-search"
    >
      {isRunning && <SearchProgressNote payload={media} />}
      {failure !== undefined && (
        <p className="activity-alert" role="alert">
          {searchFailureText(item, toldError(media.error), t)}
        </p>
      )}
      {state === "done" && isUnavailable && (
        <SearchNote isWarning>{t("search.resultUnavailable")}</SearchNote>
      )}
      {(queries.length > 0 || domain || used.googleSearch || used.googleMaps) && (
        <SearchQueriesSection queries={queries} domain={domain} {...used} />
      )}
      <PlacesSearchSection places={places} chatId={chatId} />
      {isNoPlace && (
        <SearchNote>{t(pages.length > 0 ? "places.webOnly" : "places.noResults")}</SearchNote>
      )}
      <SourcePagesSection sources={pages} chatId={chatId} />
      {isIncomplete && <SearchNote isWarning>{t("source.researchIncomplete")}</SearchNote>}
      {failure === undefined && (summaryText || rich.length > 0) && (
        <SearchResultDetails>
          <Markdown
            text={summaryText}
            chatId={chatId}
            compactHeadings={queries}
            linksOnly
            friendlyTools
          />
          {rich.map((source) => (
            <CommunitySourceCard key={String(source.url)} item={source} chatId={chatId} />
          ))}
        </SearchResultDetails>
      )}
    </ActivityRow>
  );
}

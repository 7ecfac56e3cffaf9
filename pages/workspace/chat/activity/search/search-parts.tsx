import { isRecord } from "@zundra/protocol/values";
import type { ReactNode } from "react";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { BrandMark } from "../media/brand-mark.tsx";
import type { Fields } from "../media/media-result.ts";
import { RememberedFold } from "../parts/folded.tsx";
import { LabelledLine } from "../parts/labelled-line.tsx";
import { useRowAround } from "../row/row-open.ts";
import "./search-parts.css";

interface SearchQueriesProps {
  queries: readonly string[];
  /** The site that the search was limited to. */
  domain?: string | undefined;
  googleSearch?: boolean | undefined;
  googleMaps?: boolean | undefined;
  /** The link that was looked at in place of a search. */
  checkedLink?: ReactNode;
}

/** What was searched for, and where. */
export function SearchQueriesSection(props: SearchQueriesProps) {
  const { queries, domain, googleSearch, googleMaps, checkedLink } = props;
  const { t } = useTranslation();
  return (
    <LabelledLine
      icon={checkedLink ? "link" : "search"}
      title={t(checkedLink ? "search.checkedLink" : "search.queries")}
      tooltip={checkedLink ? undefined : t("search.queriesHint")}
      className="search-queries"
    >
      {checkedLink ??
        queries.map((query) => (
          <q key={query} dir="auto" className="search-query">
            {query}
          </q>
        ))}
      {domain && <span>{domain}</span>}
      {googleSearch && (
        <span className="search-provider" translate="no">
          <BrandMark name="google" />
          {t("search.providerGoogle")}
        </span>
      )}
      {googleMaps && (
        <span className="search-provider" translate="no">
          <BrandMark name="google-maps" />
          {t("ui.2923740fe800")}
        </span>
      )}
    </LabelledLine>
  );
}

const stages = new Map([
  ["searching", "search.searching"],
  ["verifying", "source.checking"],
  ["reviewing", "search.assessingCandidates"],
  ["analyzing", "toolAction.running.video"],
  ["reading-sources", "toolAction.running.readSource"],
]);

/** How far a search has got. */
export function SearchProgressNote({ payload }: { payload: Fields }) {
  const { t } = useTranslation();
  const progress: Fields = isRecord(payload.progress) ? payload.progress : {};
  const given = firstText([progress.stage]);
  const stage = stages.has(given) ? given : "searching";
  const count = progress.candidateCount;
  const isCounted = Number.isInteger(count) && Number(count) > 0;
  return (
    <output className="working-line" data-search-stage={stage}>
      <span className="spinner" />
      <span className="shimmer">
        {t(stages.get(stage) ?? "")}
        {isCounted && ` (${Number(count)})`}
      </span>
    </output>
  );
}

/** What a search found out, in words. */
export function SearchResultDetails({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const { detailId } = useRowAround();
  return (
    <RememberedFold id={`results:${detailId}`} title={t("search.results")}>
      {children}
    </RememberedFold>
  );
}

interface SearchNoteProps {
  children: ReactNode;
  /** Something is missing or wrong. */
  isWarning?: boolean;
}

/** What one should know of the results. */
export function SearchNote({ children, isWarning = false }: SearchNoteProps) {
  return (
    <p className="search-note" data-warning={isWarning || undefined}>
      <Icon name={isWarning ? "alert" : "info"} />
      <span>{children}</span>
    </p>
  );
}

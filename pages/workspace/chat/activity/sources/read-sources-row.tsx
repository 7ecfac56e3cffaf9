import { readPageOf } from "@zundra/protocol/tool-finds/pages";
import { useState } from "react";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { activityState } from "../../../content/turn-text.ts";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { firstText, parseToolCall } from "../../../facts/tools/tool-call.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useSourceTitle } from "../../../kit/sources/web-source.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { failureReason } from "../failure-of.ts";
import { mediaResultOf, recordsIn } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";
import { DetailRow } from "../parts/detail-row.tsx";
import { Folded } from "../parts/folded.tsx";
import { ActivityRow } from "../row/activity-row.tsx";
import { WorkingLine } from "../row/working-line.tsx";
import { SearchNote, SearchResultDetails } from "../search/search-parts.tsx";
import type { ToolRowProps } from "../tool-row-props.ts";
import { CommunitySourceCard } from "../web/community-source-card.tsx";

const addressOf = ({ resolvedUrl, url }: Fields) => firstText([resolvedUrl, url]);

const goodStates = new Set(["read", "context-only", "document-summary", "partial", "pending"]);

const isUnavailable = (entry: Fields) => !goodStates.has(readPageOf(entry).retrievalStatus);

/** The pages of a call, each once: as they were read, or else as they were asked for. */
function entriesOf(items: unknown, args: Fields, isRunning: boolean): Fields[] {
  const urls = [args.url ?? args.Url, ...(Array.isArray(args.urls) ? args.urls : [])];
  const asked = urls.map((url) => ({
    url,
    retrievalStatus: isRunning ? "pending" : "unavailable",
  }));
  const entries = Array.isArray(items) ? recordsIn(items) : asked;
  const known = new Map(entries.map((entry) => [addressOf(entry), entry]));
  known.delete("");
  return [...known.values()];
}

const fewest = 4;

/** Pages that an agent read, and how far it came with each. */
export function ReadSourcesRow({ item, chatId }: ToolRowProps) {
  const { t } = useTranslation();
  const [isWhole, setWhole] = useState(false);
  const { args } = parseToolCall(item);
  const media = mediaResultOf(item) ?? {};
  const state = activityState(item);
  const isRunning = state === "running";
  const hasItems = Array.isArray(media.items);
  const entries = entriesOf(media.items, args, isRunning);
  const unavailable = entries.filter(isUnavailable).length;
  const isPartial = state === "done" && (unavailable > 0 || !hasItems);
  const focus = firstText([media.focus, args.focus]);
  const failure = failureReason(item, t);
  const context = entries.some((entry) => entry.contextEvidence)
    ? ""
    : firstText([media.contextSummary]);
  const { length: count } = entries;
  const title = `toolAction.${isRunning ? "running." : ""}readSource`;
  return (
    <ActivityRow
      id={item.id}
      icon="file"
      title={t(title)}
      subtitle={count > 0 ? t("search.pageCount", { count }) : undefined}
      status={isPartial ? "partial" : state}
      className="activity-read-sources"
    >
      {isRunning && <WorkingLine item={item} label={title} />}
      {focus && <p className="card-note">{focus}</p>}
      {failure !== undefined && (
        <p className="activity-alert" role="alert">
          {failure}
        </p>
      )}
      {state === "done" && !hasItems && (
        <SearchNote isWarning>{t("search.resultUnavailable")}</SearchNote>
      )}
      {unavailable > 0 && count > 1 && (
        <SearchNote isWarning>{t("source.unavailableCount", { count: unavailable })}</SearchNote>
      )}
      {count > 0 && (
        <div className="detail-card">
          {entries.slice(0, isWhole ? count : fewest).map((entry) => (
            <ReadSourceEntry key={addressOf(entry)} entry={entry} chatId={chatId} />
          ))}
          {count > fewest && (
            <button
              type="button"
              className="detail-more"
              aria-expanded={isWhole}
              onClick={() => setWhole(!isWhole)}
            >
              {t(isWhole ? "search.fewerSources" : "search.allSources", { count })}
              <Icon name={isWhole ? "chevronUp" : "chevronDown"} />
            </button>
          )}
        </div>
      )}
      {context && (
        <SearchResultDetails>
          <Markdown text={context} chatId={chatId} linksOnly friendlyTools />
        </SearchResultDetails>
      )}
    </ActivityRow>
  );
}

interface ReadSourceEntryProps {
  entry: Fields;
  chatId: string;
}

function ReadSourceEntry({ entry, chatId }: ReadSourceEntryProps) {
  const { t } = useTranslation();
  const address = addressOf(entry);
  const page = readPageOf(entry);
  const { title, detail } = useSourceTitle(page.title ?? "", address, chatId);
  const open = useLinkOpener(chatId, title);
  return (
    <>
      <DetailRow
        icon="globe"
        note={detail && <bdi>{title}</bdi>}
        figure={t(`source.state.${page.retrievalStatus}`)}
        label={`${title} · ${t("source.open")}`}
        tooltip={[detail && title, address].filter(Boolean).join("\n")}
        onOpen={() => open(address)}
      >
        {sourceHostName(address)}
      </DetailRow>
      <SourceDetails entry={entry} chatId={chatId} />
    </>
  );
}

/** What was read on a page, for whoever wants to check it. */
function SourceDetails({ entry, chatId }: ReadSourceEntryProps) {
  const { t } = useTranslation();
  const { content = "", contextEvidence = "", title, enriched } = readPageOf(entry);
  const texts = [...new Set([content, contextEvidence])].filter(Boolean);
  const records = recordsIn(entry.records);
  const post = enriched && { ...entry, ...enriched, title, url: addressOf(entry) };
  const cards = records.length > 0 || !post ? records : [post];
  if (texts.length === 0 && cards.length === 0) return null;
  return (
    <Folded title={t("source.details")}>
      {texts.map((text) => (
        <Markdown key={text} text={text} chatId={chatId} linksOnly friendlyTools />
      ))}
      {cards.map((card, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- records may lack an address
        <CommunitySourceCard key={index} item={card} chatId={chatId} />
      ))}
    </Folded>
  );
}

import { isGroundingRedirectHost, parseAddress } from "@zundra/protocol/addresses";
import { retrievalStatusOf } from "@zundra/protocol/tool-finds/pages";
import { isRecord } from "@zundra/protocol/values";
import type { Translate } from "@zundra/localization/strings";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { useTranslation } from "../../../store/language.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import type { Fields } from "../media/media-result.ts";
import { compactCount } from "../parts/compact-count.ts";
import { Folded } from "../parts/folded.tsx";
import { sourceCollector } from "../../../facts/links/source-collector.ts";
import { SourceChips } from "../sources/source-chips.tsx";
import { Comments, commentsOf } from "./comments.tsx";
import "./community-source-card.css";

interface CommunitySourceCardProps {
  item: Fields;
  chatId: string;
}

const platformNames = new Map([
  ["github", "GitHub"],
  ["hackernews", "Hacker News"],
  ["reddit", "Reddit"],
  ["zhihu", "知乎"],
]);

const gitHubSubtitle = "GitHub · ";

function platformLabel(item: Fields, platform: string, metrics: Fields): string {
  const subtitle = firstText([item.subtitle]);
  const tellsMore =
    platform === "github" && subtitle.startsWith(gitHubSubtitle) && !metrics.language;
  return (
    firstText([item.platformLabel]) ||
    (tellsMore ? subtitle : platformNames.get(platform)) ||
    sourceHostName(firstText([item.url]))
  );
}

/** What machines wrote above the text of a page. */
const machineHeading = /^(?:URL \[\d+\]:|#{1,6} *Overview of Sources)/i;

const likesKeys = new Map([
  ["hackernews", "ui.c54a061dfcc1"],
  ["reddit", "ui.9df609548dde"],
  ["zhihu", "ui.9df609548dde"],
]);

function count(value: unknown, text: (count: string) => string): string {
  const shown = compactCount(value);
  return shown && text(shown);
}

function metricTexts(metrics: Fields, platform: string, t: Translate): string[] {
  const forks = metrics.forks ?? metrics.shares;
  return [
    count(metrics.score, (score) => `▲ ${score}`),
    count(metrics.stars, (stars) => `★ ${stars}`),
    platform === "github" && count(forks, (shown) => `${t("ui.3a6e416aaf68")} ${shown}`),
    platform === "github" && firstText([metrics.language]),
    count(metrics.likes, (likes) => `${likes} ${t(likesKeys.get(platform) ?? "ui.b0aa8a6c35b4")}`),
    count(metrics.comments, (comments) => `${comments} ${t("ui.2b4244fb2663")}`),
    count(metrics.answers, (answers) => `${answers} ${t("ui.677fe21b65f4")}`),
  ].filter((text) => typeof text === "string" && text !== "") as string[];
}

/** A page with what is known of it: how many like it, what they say. */
export function CommunitySourceCard({ item, chatId }: CommunitySourceCardProps) {
  const { t } = useTranslation();
  const open = useLinkOpener(chatId);
  const url = firstText([item.url]);
  const platform = firstText([item.platform]).toLowerCase() || "web";
  const given = item.metrics ?? item.stats;
  const metrics: Fields = isRecord(given) ? given : {};
  const label = platformLabel(item, platform, metrics);
  const ownTitle = firstText([item.title]);
  const isAddress = /^https?:\/\//i.test(ownTitle);
  const title = (!isAddress && ownTitle) || (parseAddress(url) && sourceHostName(url)) || label;
  const told = firstText([item.contextEvidence, item.snippet, item.textSnippet, item.summary]);
  const snippet = machineHeading.test(told) ? "" : told;

  const isPlain = platform === "web" && !snippet && !item.retrievalStatus;
  if (isGroundingRedirectHost(url) || (isPlain && url)) {
    const { sources, addSource } = sourceCollector();
    addSource(title, url);
    return <SourceChips sources={sources} chatId={chatId} />;
  }

  const author = firstText([item.author]);
  const language =
    platform === "github" && !metrics.language
      ? firstText([item.subtitle]).replace(gitHubSubtitle, "")
      : "";
  const facts = [
    label,
    firstText([metrics.subreddit]),
    author && `${t("ui.a7e2d26e8d15")} ${author}`,
    ...metricTexts({ ...metrics, language: metrics.language ?? language }, platform, t),
    Boolean(item.retrievalStatus) && t(`source.state.${retrievalStatusOf(item.retrievalStatus)}`),
  ].filter((text) => typeof text === "string" && text !== "");
  const comments = commentsOf(item);
  return (
    <article className="community-source" data-platform={platform}>
      {url ? (
        <button
          type="button"
          className="community-title"
          data-tooltip={t("canvas.openInCanvas")}
          onClick={() => open(url)}
        >
          <ReadingText text={title} />
        </button>
      ) : (
        <ReadingText className="community-title" text={title} />
      )}
      <p className="community-facts">{[...new Set(facts)].join(" · ")}</p>
      {snippet && <ReadingText as="p" className="community-snippet" text={snippet} />}
      {item.communityDataStatus === "unavailable" && (
        <p className="community-facts">{t("ui.b6d6bf5425c4")}</p>
      )}
      {comments.length > 0 && (
        <Folded
          title={`${t(item.commentsRanked === true ? "ui.d23ba89ba80f" : "ui.645cdb5f24ca")} (${comments.length})`}
        >
          <Comments comments={comments} mark="▲" />
        </Folded>
      )}
    </article>
  );
}

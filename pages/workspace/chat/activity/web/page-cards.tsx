import { isRecord } from "@zundra/protocol/values";
import { useMemo } from "react";
import { cleanArtifactText } from "../../../canvas/views/artifact-text.ts";
import { WebLinkGlyph } from "../../../content/artifact-open-button.tsx";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { firstText, parseJson } from "../../../facts/tools/tool-call.ts";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import type { CardCall } from "../card-call.ts";
import { recordsIn } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";
import { DetailRow } from "../parts/detail-row.tsx";
import { FileText } from "../parts/file-text.tsx";
import { Folded } from "../parts/folded.tsx";
import { outputText } from "../result-text.ts";
import { toolQuery } from "../tool-target.ts";
import { CommunitySourceCard } from "./community-source-card.tsx";

/** What a page or an interface of the web answered. */
export function linkCard(call: CardCall) {
  if (call.kind !== "link") return undefined;
  const { item, args, summary, text } = call;
  const urls = [args.url, args.Url, args.uri, args.Uri].map((url) => firstText([url]));
  const page = {
    url: urls.find((url) => /^https?:\/\//i.test(url)) ?? "",
    title: firstText([args.title]),
    id: firstText([args.chunk_id, toolQuery(args)]),
  };
  const told = cleanArtifactText(firstText([args.summary]), page.title);
  const output = outputText(item).trim();
  const answered = cleanArtifactText(/^[[{]/.test(output) ? output : text, page.title);
  const longer = answered.length > told.length ? answered : told;
  if (/^\s*[[{]/.test(longer)) {
    const value = parseJson(longer, "[{");
    return value === undefined ? (
      <CutAnswer call={call} text={longer} />
    ) : (
      <DataAnswer call={call} value={value} />
    );
  }
  if (!page.url && !page.title && !page.id) return undefined;
  return (
    <PageCard call={call} {...page} text={longer} told={told || shortened(answered) || summary} />
  );
}

const longestSummary = 420;
const shortened = (text: string) =>
  text.length > longestSummary ? `${text.slice(0, longestSummary).trimEnd()}…` : text;

/** The beginning of an answer that was meant for programs. */
function CutAnswer({ call: { t }, text }: { call: CardCall; text: string }) {
  return (
    <>
      <p className="card-note">{t("ui.de7ace3d6b51")}</p>
      <Folded title={t("ui.9b3ffb130d68")}>
        <FileText text={text} label={t("ui.9b3ffb130d68")} path="answer.json" />
      </Folded>
    </>
  );
}

const mostDiscussions = 8;
const discussionPage = "https://news.ycombinator.com/item?id=";

/** Discussions that a search on Hacker News found. */
const discussionsIn = (value: unknown): Fields[] =>
  recordsIn(isRecord(value) ? value.hits : undefined)
    .filter(({ objectID, title }) => /^\d+$/.test(String(objectID)) && typeof title === "string")
    .slice(0, mostDiscussions)
    .map(({ objectID, title, author, points, num_comments }) => ({
      platform: "hackernews",
      url: `${discussionPage}${String(objectID)}`,
      title,
      author,
      metrics: { likes: points, comments: num_comments },
    }));

function DataAnswer({ call: { t, place }, value }: { call: CardCall; value: unknown }) {
  const discussions = useMemo(() => discussionsIn(value), [value]);
  const count = discussions.length > 0 ? ` · ${discussions.length} discussions` : "";
  const title = t("ui.7f67ab5dae29") + count;
  return (
    <>
      {discussions.map((item) => (
        <CommunitySourceCard key={String(item.url)} item={item} chatId={place.chatId} />
      ))}
      <Folded title={title}>
        <FileText text={JSON.stringify(value, null, 2)} label={title} path="answer.json" />
      </Folded>
    </>
  );
}

interface PageCardProps {
  call: CardCall;
  url: string;
  title: string;
  id: string;
  /** All that is known of what stands there. */
  text: string;
  /** As much of it as one reads here. */
  told: string;
}

function PageCard({ call, url, title, id, text, told }: PageCardProps) {
  const { store } = useWorkspace();
  const { item, place, t } = call;
  const { chatId } = place;
  const name = title || (url && sourceHostName(url)) || id || told;
  const isOtherClient =
    document.documentElement.dataset.client === "web" && !store.api?.browser?.open;
  const canOpen = isOtherClient ? text !== "" : url !== "" || text !== "";
  const open = () =>
    store.canvas.openCanvas({
      id: `web:${chatId}:${url || item.id}`,
      kind: "web",
      title: name || "Web Page",
      subtitle: url || id,
      url,
      language: "markdown",
      content: text,
      chatId,
    });
  return (
    <>
      <div className="detail-card">
        <DetailRow
          isHead
          icon={url ? <WebLinkGlyph /> : "file"}
          note={call.summary !== name && call.summary}
          label={`${name} · ${t("canvas.openInCanvas")}`}
          tooltip={url || undefined}
          onOpen={canOpen ? open : undefined}
        >
          <bdi>{name}</bdi>
        </DetailRow>
      </div>
      {told && told !== name && <Markdown text={told} chatId={chatId} linksOnly friendlyTools />}
    </>
  );
}

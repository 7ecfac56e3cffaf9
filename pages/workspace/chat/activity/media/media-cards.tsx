import { Markdown } from "../../../content/markdown/markdown.tsx";
import { isSavedNotice } from "../result-text.ts";
import type { CardCall } from "../card-call.ts";
import { SourcePagesSection } from "../sources/source-chips.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { hasRichMediaResult, hasWorkspaceItem, recordsIn } from "./media-result.ts";
import { RichMediaStack } from "./rich-media-stack.tsx";

/** What was found out about places. */
export function researchCard({ media, place, t }: CardCall) {
  if (!Array.isArray(media?.places)) return undefined;
  const pages = recordsIn(media.contextPages);
  const isVerified = pages.every(({ status }) => status === "success");
  const sources = recordsIn(media.sources).map(({ title, url }) => ({
    label: firstText([title]),
    url: firstText([url]),
  }));
  return (
    <>
      <Markdown text={firstText([media.text])} chatId={place.chatId} linksOnly friendlyTools />
      <SourcePagesSection sources={sources.filter(({ url }) => url)} chatId={place.chatId} />
      {pages.length > 0 && (
        <p className="card-note">
          {t(isVerified ? "source.researchVerified" : "source.researchIncomplete")}
        </p>
      )}
    </>
  );
}

/** What a call found or made, as far as the turn doesn't show it in a place of its own. */
export function mediaCard({ media, item, place, view, t }: CardCall) {
  if (!media) return undefined;
  const isPlayable = [media.videos, media.tracks].some((list) => (list?.length ?? 0) > 0);
  const hasItem = hasWorkspaceItem(media);
  const hasStack = isPlayable || (hasItem && !hasRichMediaResult(item));
  const isForAgent = view.text === t("operation.resultShared") || isSavedNotice(view.text ?? "");
  const summary = isForAgent ? "" : (view.text ?? "");
  if (!hasStack && !(hasItem && summary)) return undefined;
  const { chatId, onImageLoad } = place;
  return (
    <>
      {hasStack && (
        <RichMediaStack
          payload={media}
          chatId={chatId}
          toolItemId={item.id}
          onImageLoad={onImageLoad}
        />
      )}
      {summary && <Markdown text={summary} chatId={chatId} linksOnly friendlyTools />}
    </>
  );
}

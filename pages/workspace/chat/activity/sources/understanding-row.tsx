import type { LookedAt } from "@zundra/protocol/tool-finds/looked-at";
import { youTubeEmbed } from "@zundra/protocol/media-embeds";
import { useContext } from "react";
import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { WebLinkGlyph } from "../../../content/artifact-open-button.tsx";
import { FileIcon } from "../../../kit/icons/file-icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { sourceHostName } from "../../../facts/links/source-labels.ts";
import { SourceTitlesContext, useSourceTitle } from "../../../kit/sources/web-source.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { firstText, parseToolCall, shortToolName } from "../../../facts/tools/tool-call.ts";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { activityState } from "../../../content/turn-text.ts";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { MediaHit } from "../media/media-hit.tsx";
import { failureReason, readableReason } from "../failure-of.ts";
import { mediaResultOf } from "../media/media-result.ts";
import { DetailRow } from "../parts/detail-row.tsx";
import { ActivityRow } from "../row/activity-row.tsx";
import { WorkingLine } from "../row/working-line.tsx";
import { SearchNote } from "../search/search-parts.tsx";
import type { ToolRowProps } from "../tool-row-props.ts";
import {
  coverageText,
  isWebAddress,
  sourceLabelOf,
  understandingEntries,
  youTubeLabel,
} from "./understanding-entries.ts";

const kinds = new Map<string, readonly [label: string, icon: IconName, countKey: string]>([
  ["read_images", ["readImages", "image", "understanding.images"]],
  ["read_document", ["documents", "file", "understanding.inputs"]],
  ["inspect_images", ["images", "image", "understanding.images"]],
  ["inspect_video", ["video", "film", "understanding.videos"]],
  ["inspect_audio", ["audio", "audio", "understanding.inputs"]],
]);

const kindOf = (rawName: string) => kinds.get(shortToolName(rawName).split(/[.:/]/).at(-1) ?? "");

export const isUnderstanding = (item: ToolRowProps["item"]): boolean =>
  kindOf(parseToolCall(item).rawName) !== undefined;

/** Files and media that a model looked at for the agent, and what it said of them. */
export function UnderstandingRow({ item, chatId, onImageLoad }: ToolRowProps) {
  const { t } = useTranslation();
  const titles = useContext(SourceTitlesContext);
  const { rawName, args } = parseToolCall(item);
  const [label, icon, countKey] = kindOf(rawName) ?? ["documents", "file", ""];
  const media = mediaResultOf(item) ?? {};
  const state = activityState(item);
  const isRunning = state === "running";
  const hasItems = Array.isArray(media.items);
  const entries = understandingEntries(media, args);
  const [first] = entries;
  const isPartial = state === "done" && (Boolean(media.partialFailure) || !hasItems);
  const title = `toolAction.${isRunning ? "running." : ""}${label}`;
  const text = label === "readImages" ? "" : firstText([media.text]);
  // Each thing says itself why it couldn't be read.
  const isToldBelow = state === "failed" && entries.some(({ error }) => Boolean(error));
  const subtitle =
    entries.length > 1
      ? t(countKey, { count: entries.length })
      : first && sourceLabelOf(first, titles);
  return (
    <ActivityRow
      id={item.id}
      icon={icon}
      title={t(title)}
      subtitle={subtitle}
      status={isPartial ? "partial" : state}
      className="activity-understanding"
    >
      {isRunning && <WorkingLine item={item} label={title} />}
      {state === "done" && !hasItems && (
        <SearchNote isWarning>{t("search.mediaResultsUnavailable")}</SearchNote>
      )}
      {entries.length > 0 && (
        <div className="detail-card">
          {entries.map((entry, index) => (
            <Understood
              // oxlint-disable-next-line react/no-array-index-key -- parts of one film are several
              key={index}
              entry={entry}
              isVideo={label === "video"}
              {...{ chatId, icon, onImageLoad }}
            />
          ))}
        </div>
      )}
      {text && !isToldBelow && text !== t("operation.resultShared") && (
        <Markdown text={text} chatId={chatId} linksOnly friendlyTools />
      )}
      {state === "failed" && !isToldBelow && (
        <p className="activity-alert" role="alert">
          {failureReason(item, t) ?? t("search.mediaResultsUnavailable")}
        </p>
      )}
    </ActivityRow>
  );
}

interface UnderstoodProps extends Pick<ToolRowProps, "chatId" | "onImageLoad"> {
  entry: LookedAt;
  icon: IconName;
  isVideo: boolean;
}

/** One thing that was looked at. */
function Understood({ entry, icon, isVideo, chatId, onImageLoad }: UnderstoodProps) {
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const { source: key, error } = entry;
  const isWeb = isWebAddress(key);
  const label = sourceLabelOf(entry, useContext(SourceTitlesContext));
  const isVague = label.startsWith(youTubeLabel) || label === "watch";
  const found = useSourceTitle(isVague ? "" : label, isWeb ? key : "", chatId);
  const title = isWeb && found.detail ? found.title : label;
  const openPage = useLinkOpener(chatId, title);
  const open = () => (isWeb ? openPage(key) : void store.canvas.openCanvasFile(chatId, key));

  const film = youTubeEmbed(key);
  const still = film && `https://i.ytimg.com/vi/${film.videoId}/hqdefault.jpg`;
  const thumbnail = isVideo && (entry.thumbnailUrl ?? still);
  const site = isWeb && (film ? "YouTube" : sourceHostName(key));
  const sign = isWeb ? <WebLinkGlyph /> : icon === "file" ? <FileIcon filePath={key} /> : icon;
  const facts = [site, coverageText(entry)].filter(Boolean);
  return (
    <>
      {thumbnail ? (
        <MediaHit
          kind="video"
          thumbnail={thumbnail}
          address={isWeb ? key : undefined}
          onOpen={open}
          {...{ chatId, title, facts, onImageLoad }}
        />
      ) : (
        <DetailRow
          icon={sign}
          note={facts.join(" · ")}
          label={`${title} · ${t("canvas.openInCanvas")}`}
          tooltip={key}
          onOpen={key ? open : undefined}
        >
          <bdi>{title}</bdi>
        </DetailRow>
      )}
      {error && (
        <p className="activity-alert" role="alert">
          {readableReason(error) ?? friendlyErrorText(error, t)}
        </p>
      )}
    </>
  );
}

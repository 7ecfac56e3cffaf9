import type { Translate } from "@zundra/localization/strings";
import { structuredContentOf } from "@zundra/protocol/tool-results";
import { isRecord } from "@zundra/protocol/values";
import { memo } from "react";
import { activityState } from "../../content/turn-text.ts";
import { artifactTitleForPath } from "../../facts/artifacts/artifact-titles.ts";
import { isImagePath, shortenUuidName } from "../../facts/paths/tool-paths.ts";
import { parseToolCall } from "../../facts/tools/tool-call.ts";
import { toolKindOf } from "../../facts/tools/tool-kinds.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ActivityItemView } from "./activity-item-view.tsx";
import { answerOf } from "./card-call.ts";
import type { CardItem } from "./card-call.ts";
import { failureReason } from "./failure-of.ts";
import { ImageStepRow } from "./images/image-step-row.tsx";
import { inlineImagesOf, InlineImages } from "./images/inline-images.tsx";
import { hasRichMediaResult, mediaResultOf } from "./media/media-result.ts";
import { isSavedNotice } from "./result-text.ts";
import { drawRowCard } from "./row-cards.tsx";
import { ActivityRow } from "./row/activity-row.tsx";
import { AwaitedTime } from "./row/awaited-time.tsx";
import { WorkingLine } from "./row/working-line.tsx";
import { describeToolActivity } from "./tool-activity.ts";
import { toolResultView } from "./tool-result-view.ts";
import { toolTarget } from "./tool-target.ts";
import type { ToolRowProps } from "./tool-row-props.ts";

/** The row of any tool that an agent used, with the card that it opens to. */
export const ToolRow = memo(function ToolRow(props: ToolRowProps) {
  return drawRowCard(props) ?? <PlainRow {...props} />;
});

/** Tools that a call found. Long answers of others aren't read while their row is closed. */
function listedTools(item: CardItem, t: Translate) {
  const isList =
    toolKindOf(parseToolCall(item).rawName) === "discover" ||
    Array.isArray(structuredContentOf(item.result)?.tools);
  return isList ? toolResultView(answerOf(item), t).tools : undefined;
}

/** Whether the turn shows what a call made, and its row has nothing to add. */
function isToldElsewhere(item: CardItem, t: Translate): boolean {
  if (!hasRichMediaResult(item)) return false;
  const { text = "" } = toolResultView(answerOf(item), t);
  return text === "" || text === t("operation.resultShared") || isSavedNotice(text);
}

function PlainRow(props: ToolRowProps) {
  const { item, chatId, cwd } = props;
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const activity = describeToolActivity(item, t, cwd);
  if (activity.image) return <ImageStepRow {...props} activity={activity} image={activity.image} />;

  const { rawName, args } = parseToolCall(item);
  const state = activityState(item);
  const failure = failureReason(item, t);
  const target = toolTarget(args, toolKindOf(rawName));
  const { chat } = store.getSnapshot();
  const given = target && chat?.id === chatId ? artifactTitleForPath(chat, target) : undefined;
  const title = given && isImagePath(target) ? shortenUuidName(given) : given;
  const tools = failure === undefined ? listedTools(item, t) : undefined;
  const subtitle = title ?? (activity.subtitle || tools?.map((tool) => tool.title).join(", "));
  const hasMore = state !== "done" || !isToldElsewhere(item, t) || inlineImagesOf(item).length > 0;
  const badge =
    state === "running" && item.startedAt ? (
      <AwaitedTime startedAt={item.startedAt}>{activity.badge}</AwaitedTime>
    ) : (
      activity.badge
    );
  const isPartial = state === "done" && mediaResultOf(item)?.partialFailure === true;
  return (
    <ActivityRow
      id={item.id}
      icon={activity.icon}
      title={activity.title}
      subtitle={subtitle}
      isCode={target !== "" && title === undefined && !activity.subtitle.includes(" · ")}
      meta={tools ? t("tools.mcpTools", { count: tools.length }) : badge}
      status={isPartial ? "partial" : state}
      className={tools && "activity-tools"}
    >
      {hasMore && <PlainBody {...props} failure={failure} />}
    </ActivityRow>
  );
}

function PlainBody({ failure, ...props }: ToolRowProps & { failure: string | undefined }) {
  const { item } = props;
  const isRunning = activityState(item) === "running";
  const hasNews = !isRunning || isRecord(item.mediaResult);
  return (
    <>
      {failure !== undefined && (
        <p className="activity-alert" role="alert">
          {failure}
        </p>
      )}
      {isRunning && <WorkingLine item={item} />}
      {failure === undefined && hasNews && <ActivityItemView {...props} />}
      <InlineImages {...props} />
    </>
  );
}

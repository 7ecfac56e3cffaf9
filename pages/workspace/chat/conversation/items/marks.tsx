import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { activityState } from "../../../content/turn-text.ts";
import { BackgroundTaskControls } from "../../composer/tasks/background-task-controls.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";

interface MarkProps {
  item: ShownItem;
}

/** Earlier messages were put into fewer words. */
export function Compaction({ item }: MarkProps) {
  const { t } = useTranslation();
  const isDone = !item.status || item.status === "completed";
  const state = activityState(item);
  const body = item.error
    ? friendlyErrorText(item.error, t)
    : firstText([item.text]) || (isDone && t("activity.compactedBody"));
  return (
    <ActivityRow
      id={item.id}
      icon="compact"
      title={t(isDone ? "activity.compacted" : "tools.compaction")}
      status={isDone && state !== "failed" ? "done" : state}
    >
      {body}
    </ActivityRow>
  );
}

export function BackgroundTask({ item }: MarkProps) {
  const { t } = useTranslation();
  const { id: chatId } = useChatFacts();
  const { isRunning } = useTurnFacts();
  return (
    <ActivityRow
      id={item.id}
      icon="terminal"
      title={item.name || t("agentTasks.title")}
      status={activityState(item)}
    >
      <BackgroundTaskControls chatId={chatId} task={item} connected={isRunning} />
    </ActivityRow>
  );
}

export function ReviewMark({ item }: MarkProps) {
  const { t } = useTranslation();
  const isStart = item.type === "enteredReviewMode";
  return (
    <ActivityRow
      id={item.id}
      icon="eye"
      title={t(isStart ? "activity.reviewStarted" : "activity.reviewDone")}
    >
      {firstText([item.review])}
    </ActivityRow>
  );
}

/** An agent may do things that we have no words for. */
export function OtherItem({ item }: MarkProps) {
  const { t } = useTranslation();
  return (
    <ActivityRow
      id={item.id}
      icon="package"
      title={t("operation.unknown")}
      status={item.status ? activityState(item) : undefined}
    >
      {firstText([item.summary, item.text, item.message])}
    </ActivityRow>
  );
}

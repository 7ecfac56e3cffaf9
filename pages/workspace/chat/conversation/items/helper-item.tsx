import type { ReactNode } from "react";
import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { AgentTaskControls } from "../../composer/tasks/agent-task-controls.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { Markdown } from "../../../content/markdown/markdown.tsx";
import { activityState } from "../../../content/turn-text.ts";
import { useChatFacts } from "../chat-facts.ts";
import { durationParts } from "../../../kit/time/turn-time.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";
import {
  helperName,
  helperPrompt,
  isHelperRunning,
  subagentSummary,
  waitingMessages,
} from "./helper-facts.ts";
import { useSecond } from "../../../kit/time/use-second.ts";

interface HelperItemProps {
  item: ShownItem;
  /** The rows of its own log. */
  children: ReactNode;
}

/** An agent that works for another one: what it does now, and when it is open all that it did. */
export function HelperItem({ item, children }: HelperItemProps) {
  const { t } = useTranslation();
  const { isRunning } = useTurnFacts();
  const isLive = isRunning && isHelperRunning(item);
  const now = useSecond(isLive);
  const { name, role } = helperName(item, t);
  const steps = (item.items ?? []).filter(({ type }) => type !== "reasoning").length;
  const end = isLive ? undefined : (item.completedAt ?? "");
  const facts = [
    steps > 0 && (steps === 1 ? t("subagent.oneStep") : t("subagent.steps", { count: steps })),
    durationParts(item.startedAt, end, now),
  ];
  return (
    <ActivityRow
      id={item.id}
      icon="bot"
      title={role ? `${name} · ${role}` : name}
      subtitle={subagentSummary(item, t)}
      meta={facts.filter(Boolean).join(" · ")}
      status={activityState(item)}
      className="activity-delegate"
    >
      <HelperDetail item={item}>{children}</HelperDetail>
    </ActivityRow>
  );
}

function HelperDetail({ item, children }: HelperItemProps) {
  const { t } = useTranslation();
  const { isRunning } = useTurnFacts();
  const { id: chatId } = useChatFacts();
  const items = item.items ?? [];
  const prompt = items.some(({ type }) => type === "agentMessage") ? "" : helperPrompt(item);
  return (
    <div className="inner-log">
      {prompt && <Markdown text={prompt} chatId={chatId} linksOnly friendlyTools />}
      {children}
      {Boolean(item.error) && <p className="activity-alert">{friendlyErrorText(item.error, t)}</p>}
      <AgentTaskControls
        chatId={chatId}
        workerId={item.threadId ?? ""}
        active={isRunning && isHelperRunning(item) && item.threadId !== undefined}
        inspectionError={item.inspectionError}
        pendingCount={waitingMessages(item)}
      />
    </div>
  );
}

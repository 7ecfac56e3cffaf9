import { describeToolActivity } from "../../activity/tool-activity.ts";
import { toolFailureText } from "../../activity/tool-failures.ts";
import { toolResultView } from "../../activity/tool-result-view.ts";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { WorkingLine } from "../../activity/row/working-line.tsx";
import { useTranslation } from "../../store/language.tsx";
import { parseToolCall } from "../../tools/tool-call.ts";
import { toolTarget } from "../../activity/tool-target.ts";
import { toolKindOf } from "../../tools/tool-kinds.ts";
import { Markdown } from "../../transcript/markdown/markdown.tsx";
import { activityState } from "../../transcript/turn-text.ts";
import { useChatFacts } from "../chat-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";

/** A tool that the agent used. */
export function ToolItem({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const { cwd } = useChatFacts();
  const { rawName, args } = parseToolCall(item);
  const { icon, title, subtitle, badge } = describeToolActivity(item, t, cwd);
  const status = activityState(item);
  const isPath = toolTarget(args, toolKindOf(rawName)) !== "" && !subtitle.includes(" · ");
  return (
    <ActivityRow
      id={item.id}
      icon={icon}
      title={title}
      subtitle={subtitle}
      isCode={isPath}
      meta={badge}
      status={status}
    >
      {status === "failed" && (
        <p className="activity-alert">
          {toolFailureText(item.error ?? item.result ?? item.contentItems, t, rawName)}
        </p>
      )}
      {status === "running" && <WorkingLine item={item} />}
      {status === "done" && <ToolResult item={item} />}
    </ActivityRow>
  );
}

/** What came back, or what was asked where only the agent can read that. */
function ToolResult({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const { id: chatId, cwd } = useChatFacts();
  const view = toolResultView(item.result ?? item.contentItems, t);
  const isShared = view.text === t("operation.resultShared");
  const { text, fields } = isShared
    ? { text: "", fields: describeToolActivity(item, t, cwd).fields?.() }
    : view;
  return (
    <>
      {text && <Markdown text={text} chatId={chatId} linksOnly friendlyTools />}
      {fields && fields.length > 0 && (
        <dl className="activity-fields">
          {fields.map(({ label, value }) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
    </>
  );
}

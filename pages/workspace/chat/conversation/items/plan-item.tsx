import { isInFlightStatus } from "@zundra/protocol/item-status";
import { isRecord } from "@zundra/protocol/values";
import { activityState } from "../../../content/turn-text.ts";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import type { ShownItem } from "../turn/turn-items.ts";

/** What the agent means to do, and how far it has got. */
export function PlanItem({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const given = item.plan ?? item.steps;
  const steps = Array.isArray(given) ? given.filter(isRecord) : [];
  const done = steps.filter(({ status }) => status === "completed").length;
  return (
    <ActivityRow
      id={item.id}
      icon="listCheck"
      title={t("activity.plan")}
      subtitle={firstText([steps.find(({ status }) => isInFlightStatus(status))?.step])}
      meta={steps.length > 0 && `${done}/${steps.length}`}
      status={activityState(item)}
      className="activity-plan"
    >
      {steps.length > 0 && (
        <ol className="plan-steps">
          {steps.map(({ step, text, status }, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- steps have no other name
            <PlanStep key={index} text={firstText([step, text])} status={status} />
          ))}
        </ol>
      )}
    </ActivityRow>
  );
}

function PlanStep({ text, status }: { text: string; status: unknown }) {
  const { t } = useTranslation();
  const isDone = status === "completed";
  const isCurrent = status === "inProgress" || status === "in_progress";
  const label = isCurrent ? "status.running" : "activity.pending";
  return (
    <li aria-current={isCurrent ? "step" : undefined} data-status={isDone ? "done" : undefined}>
      {isDone && <Icon name="check" />}
      {isCurrent && <span className="spinner" />}
      {!isDone && !isCurrent && <span className="plan-dot" />}
      <span className="visually-hidden">{t(isDone ? "status.done" : label)}</span>
      <span>{text || t("operation.unknown")}</span>
    </li>
  );
}

import { activityState } from "../../../content/turn-text.ts";
import { useTranslation } from "../../../store/language.tsx";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import type { ShownItem } from "../turn/turn-items.ts";

const bodies = new Map([
  ["declined", "activity.toolResultDeclined"],
  ["stopped", "activity.toolResultInterrupted"],
]);

/** The agent wanted to see again what a tool had given it. */
export function InternalOutputItem({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const state = activityState(item);
  return (
    <ActivityRow
      id={item.id}
      icon="file"
      title={t("activity.toolResultUnavailableTitle")}
      status={state}
    >
      <p className="activity-alert">{t(bodies.get(state) ?? "activity.toolResultUnavailable")}</p>
    </ActivityRow>
  );
}

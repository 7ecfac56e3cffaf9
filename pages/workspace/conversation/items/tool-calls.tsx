import { useTranslation } from "../../store/language.tsx";
import type { ShownItem } from "../turn/turn-items.ts";
import { isPeerCall } from "../turn/turn-pieces.ts";
import { parallelCallsOf } from "./parallel-calls.ts";
import { PeerCalls } from "./peer-items.tsx";
import { ToolItem } from "./tool-item.tsx";

/** A call of a tool; one that did several things at once has a row for each. */
export function ToolCalls({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  if (isPeerCall(item)) return <PeerCalls items={[item]} />;
  const calls = parallelCallsOf(item);
  if (!calls) return <ToolItem item={item} />;
  const rows = calls.items.map((call) => <ToolItem key={call.id} item={call} />);
  if (!calls.isBatch) return rows;
  const label = t("activity.batchTasks", { count: rows.length });
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a fieldset is for forms
    <div role="group" aria-label={label}>
      <p className="batch-caption">{label}</p>
      {rows}
    </div>
  );
}

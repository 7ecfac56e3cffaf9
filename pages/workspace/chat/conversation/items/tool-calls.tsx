import { useTranslation } from "../../../store/language.tsx";
import { ToolRow } from "../../activity/tool-row.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useFollowBottom } from "../follow-bottom.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";
import { isPeerCall } from "../turn/turn-pieces.ts";
import { parallelCallsOf } from "./parallel-calls.ts";
import { PeerCalls } from "./peer-items.tsx";

/** A call of a tool; one that did several things at once has a row for each. */
export function ToolCalls({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const { id: chatId, cwd } = useChatFacts();
  const { id: turnId } = useTurnFacts();
  const followBottom = useFollowBottom();
  if (isPeerCall(item)) return <PeerCalls items={[item]} />;
  const calls = parallelCallsOf(item);
  const place = { chatId, turnId, cwd, onImageLoad: followBottom };
  if (!calls) return <ToolRow item={item} {...place} />;
  const rows = calls.items.map((call) => <ToolRow key={call.id} item={call} {...place} />);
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

import { memo } from "react";
import { useTranslation } from "../../store/language.tsx";
import { cardCallOf } from "./card-call.ts";
import type { CardItem, CardPlace } from "./card-call.ts";
import { cards } from "./cards.tsx";
import { DetailFields } from "./parts/detail-row.tsx";
import { ResourceIconRow } from "./results/resource-row.tsx";
import { describeToolActivity } from "./tool-activity.ts";

interface ActivityItemViewProps extends CardPlace {
  item: CardItem;
}

/** What a call did, in the open row that stands for it. */
export const ActivityItemView = memo(function ActivityItemView(props: ActivityItemViewProps) {
  const { item, chatId, turnId, cwd, onImageLoad } = props;
  const { t } = useTranslation();
  const call = cardCallOf(item, { chatId, turnId, cwd, onImageLoad }, t);
  for (const make of cards) {
    const card = make(call);
    if (card) return card;
  }
  // What only the agent can read is told by what was asked for.
  if (call.view.text === t("operation.resultShared") && !call.view.attachments) {
    const fields = describeToolActivity(item, t, cwd).fields?.() ?? [];
    if (fields.length > 0) return <DetailFields fields={fields} />;
  }
  return <ResourceIconRow value={call.result} chatId={chatId} presentation={call.view} />;
});

import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { friendlyErrorText } from "../../chat-view/error-feedback.ts";
import { useTranslation } from "../../store/language.tsx";
import { PeerCalls } from "../items/peer-items.tsx";
import { SubagentDeck } from "../items/subagent-deck.tsx";
import { TurnItemView } from "../items/turn-item-view.tsx";
import { useTurnFacts } from "./turn-facts.ts";
import type { ShownItem } from "./turn-items.ts";
import type { LogEntry } from "./turn-pieces.ts";

interface TurnLogProps {
  id: string;
  entries: readonly LogEntry[];
  /** The steps of a finished turn can be folded away. */
  isFoldable: boolean;
  isOpen: boolean;
}

/** What the agent did, row by row. */
export function TurnLog({ id, entries, isFoldable, isOpen }: TurnLogProps) {
  if (isFoldable && !isOpen) return null;
  return (
    <div
      className={isFoldable ? "steps-disclosure is-collapsible" : "steps-disclosure"}
      data-detail={id}
      data-open="true"
    >
      {entries.map((entry) => (
        <LogRow key={keyOf(entry)} entry={entry} />
      ))}
    </div>
  );
}

const keyOf = (entry: LogEntry) =>
  entry.kind === "item" ? entry.step.item.id : `${entry.kind}:${entry.items[0]?.id}`;

function LogRow({ entry }: { entry: LogEntry }) {
  switch (entry.kind) {
    case "helpers":
      return <SubagentDeck agents={entry.items} />;
    case "peers":
      return <PeerCalls items={entry.items} />;
    case "requestErrors":
      return <RequestErrors items={entry.items} isRecovered={entry.isRecovered} />;
    case "item":
      return <TurnItemView {...entry.step} inLog />;
  }
}

interface RequestErrorsProps {
  items: readonly ShownItem[];
  /** The agent answered all the same. */
  isRecovered: boolean;
}

function RequestErrors({ items, isRecovered }: RequestErrorsProps) {
  const { t } = useTranslation();
  const { isRunning } = useTurnFacts();
  const [first] = items;
  if (!first) return null;
  const failed = isRunning ? "running" : "failed";
  return (
    <ActivityRow
      id={first.id}
      icon="refresh"
      title={t(isRecovered ? "turn.requestsRecovered" : "turn.requestErrors", {
        count: items.length,
      })}
      status={isRecovered ? "done" : failed}
    >
      {friendlyErrorText(first.error, t)}
    </ActivityRow>
  );
}

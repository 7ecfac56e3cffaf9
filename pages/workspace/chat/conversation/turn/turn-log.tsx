import { startTransition, useEffect, useState } from "react";
import { ActivityRow } from "../../activity/row/activity-row.tsx";
import { friendlyErrorText } from "../../../facts/errors/error-feedback.ts";
import { useTranslation } from "../../../store/language.tsx";
import { afterPaint } from "../../../kit/after-paint.ts";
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
export function TurnLog({ isOpen, ...log }: TurnLogProps) {
  return (isOpen || !log.isFoldable) && <OpenLog {...log} />;
}

/** So many rows are more than most windows show, and drawn at once. */
const rowsAtOnce = 60;

/** How many rows are drawn: of a long log those that can be seen, and then more after each painting. */
function useDrawnRows(count: number): number {
  const [drawn, setDrawn] = useState(rowsAtOnce);
  useEffect(() => {
    if (drawn >= count) return undefined;
    return afterPaint(() => startTransition(() => setDrawn(drawn + rowsAtOnce)));
  }, [drawn, count]);
  return drawn;
}

function OpenLog({ id, entries, isFoldable }: Omit<TurnLogProps, "isOpen">) {
  const drawn = useDrawnRows(entries.length);
  // One opens a log at its beginning, and watches its end.
  const shown = isFoldable ? entries.slice(0, drawn) : entries.slice(-drawn);
  return (
    <div
      className={isFoldable ? "steps-disclosure is-collapsible" : "steps-disclosure"}
      data-detail={id}
      data-open="true"
    >
      {shown.map((entry) => (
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

import { Icon } from "../../../kit/icons/icon.tsx";
import { durationParts } from "../../../kit/time/turn-time.ts";
import { useSecond } from "../../../kit/time/use-second.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useTurnFacts } from "../turn/turn-facts.ts";
import type { ShownItem } from "../turn/turn-items.ts";
import { isHelperRunning } from "./helper-facts.ts";
import { TurnItemView } from "./turn-item-view.tsx";

/** Agents that work for another one, side by side. One alone is a step like any other. */
export function SubagentDeck({ agents }: { agents: readonly ShownItem[] }) {
  const { t } = useTranslation();
  const { isRunning } = useTurnFacts();
  const running = agents.filter(isHelperRunning).length;
  const isLive = isRunning && running > 0;
  const now = useSecond(isLive && agents.length > 1);
  const lanes = agents.map((item) => <TurnItemView key={item.id} item={item} inLog />);
  if (agents.length === 1) return lanes;

  const done = agents.filter(({ status }) => status === "completed").length;
  const runningKey = running > 1 ? "subagent.parallelRunning" : "subagent.singleRunning";
  const started = agents.map(({ startedAt }) => startedAt ?? "").filter(Boolean);
  const ended = agents.map(({ completedAt }) => completedAt ?? "").filter(Boolean);
  const end = isLive ? undefined : (ended.toSorted().at(-1) ?? "");
  const duration = durationParts(started.toSorted()[0], end, now);
  return (
    <section className={`subagent-deck is-parallel${isLive ? " is-running" : ""}`}>
      <div className="activity-line">
        <Icon name="users" />
        <span className="activity-title is-alone">
          {isLive
            ? t(runningKey, { count: running })
            : t("subagent.parallelDone", { count: agents.length })}
        </span>
        <span className="activity-meta">
          {[t("subagent.progress", { done, total: agents.length }), duration]
            .filter(Boolean)
            .join(" · ")}
        </span>
      </div>
      {lanes}
    </section>
  );
}

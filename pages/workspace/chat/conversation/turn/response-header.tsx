import type { Translate } from "@zundra/localization/strings";
import { agentNameFor, billingSourceLabels } from "@zundra/protocol/agents";
import type { TurnRecord } from "@zundra/protocol/records/turn";
import { isAutomaticModel } from "../../../facts/models/model-catalog.ts";
import { modelDisplayName } from "../../../facts/models/models.ts";
import { AgentIcon } from "../../../kit/icons/agent-icon.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import type { IconName } from "../../../kit/icons/icon.tsx";
import { durationParts } from "../../../kit/time/turn-time.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useChatFacts } from "../chat-facts.ts";

interface TurnDurationProps {
  turn: Pick<TurnRecord, "status" | "startedAt" | "completedAt">;
  stepCount?: number;
  isOpen?: boolean;
  /** Shows and hides the steps. */
  onToggle?: (() => void) | undefined;
}

const durationKeys = new Map([
  ["completed", "turn.workedFor"],
  ["failed", "turn.failedAfter"],
  ["interrupted", "turn.stoppedAfter"],
]);

function durationLabel(turn: TurnDurationProps["turn"], t: Translate): string | undefined {
  const key = durationKeys.get(turn.status);
  if (!key || !turn.completedAt) return undefined;
  const duration = durationParts(turn.startedAt, turn.completedAt);
  return duration && t(key, { duration });
}

/** How long a turn took. Where it has steps, it opens them. */
export function TurnDuration({ turn, stepCount = 0, isOpen = false, onToggle }: TurnDurationProps) {
  const { t } = useTranslation();
  const label = durationLabel(turn, t);
  if (stepCount === 0 || !onToggle) return label && <span className="turn-duration">{label}</span>;
  return (
    <button type="button" className="steps-summary" aria-expanded={isOpen} onClick={onToggle}>
      {label ?? t("turn.stepsCount", { count: stepCount })}
      <Icon name="chevronDown" className="fold" />
    </button>
  );
}

interface ResponseHeaderProps extends Omit<TurnDurationProps, "turn"> {
  turn: TurnRecord;
  isRunning: boolean;
}

/** Who answers, with what, and how long it took. */
export function ResponseHeader({ turn, isRunning, ...duration }: ResponseHeaderProps) {
  const { isWaiting } = useChatFacts();
  const agent = turn.agent ?? "zundra";
  return (
    <header className="response-header" data-agent={agent}>
      <AgentIcon agent={agent} className={isRunning && !isWaiting ? "is-running" : ""} />
      <span className="agent-name">{agentNameFor(agent)}</span>
      <span className="response-facts">
        <WorkflowChip turn={turn} />
        <ModelBadge turn={turn} agent={agent} />
      </span>
      <TurnDuration turn={turn} {...duration} />
    </header>
  );
}

function ModelBadge({ turn, agent }: { turn: TurnRecord; agent: string }) {
  const { t } = useTranslation();
  const { snapshot } = useWorkspace();
  const chat = useChatFacts();
  const model = turn.model ?? chat.model ?? "";
  const effort = turn.effort ?? chat.effort ?? "medium";
  const name = (model && modelDisplayName(snapshot, model, agent)) || agentNameFor(agent);
  const source = turn.nativeBilling ?? turn.billingSource;
  return (
    <span
      className="model-badge"
      data-tooltip={source && `Billing: ${billingSourceLabels[source] ?? source}`}
    >
      {isAutomaticModel(model) ? name : `${name} · ${t(`effort.${effort}`)}`}
    </span>
  );
}

const workflows: readonly (readonly [kind: string, icon: IconName, key: string])[] = [
  ["goal", "rocket", "workflow.goal"],
  ["schedule", "clock", "workflow.schedule"],
  ["review", "eye", "workflow.review"],
  ["plan", "listCheck", "execution.plan"],
];

function WorkflowChip({ turn }: { turn: Pick<TurnRecord, "workflowKind" | "executionMode"> }) {
  const { t } = useTranslation();
  const kind = turn.workflowKind ?? (turn.executionMode === "plan" ? "plan" : undefined);
  const workflow = workflows.find(([name]) => name === kind);
  if (!workflow) return null;
  const [, icon, key] = workflow;
  return (
    <span className="workflow-chip">
      <Icon name={icon} />
      <span>{t(key)}</span>
    </span>
  );
}

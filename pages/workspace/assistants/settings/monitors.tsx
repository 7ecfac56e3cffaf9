import type { AssistantCheckLog, PersonalBot } from "@zundra/protocol/records/assistants";
import { useState } from "react";
import { usePersonalBotsApi } from "../../kit/assistants/assistants-context.ts";
import { useTranslation } from "../../store/language.tsx";
import { DutyRow, useDutyMemoryChanges } from "../editor/automations-panel.tsx";
import { ReachDisclosure } from "./reach-disclosure.tsx";

/** What an assistant keeps an eye on, and what came of it lately. */
export function Monitors({ bot }: { bot: PersonalBot }) {
  const { t } = useTranslation();
  const { duties, problem, turn, end } = useDutyMemoryChanges(bot.id);
  const monitors = duties.filter(({ kind }) => kind === "trigger");
  const count = monitors.filter(({ enabled }) => enabled).length;
  if (monitors.length === 0) return null;
  return (
    <ReachDisclosure
      id="mates-alerts"
      icon="eye"
      title={t("mates.alertsTitle")}
      description={t("mates.alertsDesc")}
      note={count > 0 ? t("mates.alertsActiveCount", { count }) : undefined}
    >
      <ul>
        {monitors.map((duty) => (
          <DutyRow key={duty.id} duty={duty} turn={turn} end={end} />
        ))}
      </ul>
      {problem && (
        <p className="reach-error" role="alert">
          {t(problem)}
        </p>
      )}
      <CheckLog bot={bot} />
    </ReachDisclosure>
  );
}

/** The service's list is long; it is read when somebody wants it. */
function CheckLog({ bot }: { bot: PersonalBot }) {
  const { t } = useTranslation();
  const api = usePersonalBotsApi();
  const [isOpen, setOpen] = useState(false);
  const [log, setLog] = useState<AssistantCheckLog>();
  const [hasFailed, setFailed] = useState(false);
  const history = api?.history;
  if (!history) return null;

  const toggle = () => {
    setOpen(!isOpen);
    setFailed(false);
    if (!isOpen) history(bot.id).then(setLog, () => setFailed(true));
  };
  return (
    <div className="check-log">
      <button type="button" className="button" aria-expanded={isOpen} onClick={toggle}>
        {t("mates.recentChecksToggle")}
      </button>
      {isOpen && !log && !hasFailed && <output>{t("tools.loading")}</output>}
      {isOpen && log && <Checks log={log} />}
      {hasFailed && (
        <p className="reach-error" role="alert">
          {t("mates.verifyFailed")}
        </p>
      )}
    </div>
  );
}

function stageKey(stage: unknown): string {
  if (typeof stage === "number" && stage >= 2) return "mates.checkStageTriggered";
  return stage === 1 ? "mates.checkStageFiltered" : "mates.checkStageChecked";
}

function Checks({ log: { events, runs, unchangedChecks: count } }: { log: AssistantCheckLog }) {
  const { t } = useTranslation();
  const sourceName = (source: string) => {
    const key = `mates.source.${source}`;
    const name = t(key);
    return name === key ? source : name;
  };
  const used = (usage: NonNullable<AssistantCheckLog["events"][number]["usage"]>) =>
    [
      t(usage.source === "google-api" ? "activity.imageGoogle" : "activity.imageZundraCredits"),
      `${usage.inputTokens} ${t("ui.7a994109e5b7")} ${usage.outputTokens} ${t("ui.b6798bcee84a")}`,
      ...(usage.credits === undefined ? [] : [t("billing.creditPack", { count: usage.credits })]),
    ].join(" · ");
  return (
    <>
      <p>{t("mates.unchangedChecksSummary", { count })}</p>
      {events.length + runs.length + count === 0 && <p>{t("mates.noChecksYet")}</p>}
      <ul>
        {events.map(({ source, createdAt, result, usage }) => (
          <li key={`${source}${createdAt}`}>
            {`${sourceName(source)} · ${t(stageKey(result.stageReached))}`}
            {result.reason && <p dir="auto">{result.reason}</p>}
            {usage && <p>{used(usage)}</p>}
          </li>
        ))}
        {runs.map(({ id, triggerSource, status }) => (
          <li key={id}>{`${sourceName(triggerSource)} · ${status}`}</li>
        ))}
      </ul>
    </>
  );
}

import type {
  AssistantDuty,
  AssistantMemory,
  PersonalBot,
} from "@zundra/protocol/records/assistants";
import { useEffect, useRef, useState } from "react";
import { usePersonalBotsApi, useSignedInUid } from "../../kit/assistants/assistants-context.ts";
import { IconButton } from "../../kit/icon-button.tsx";
import { Icon } from "../../kit/icons/icon.tsx";
import { Switch } from "../../kit/page-pieces.tsx";
import { useTranslation } from "../../store/language.tsx";
import {
  type AssistantDutyMemory,
  cachedDutyMemory,
  loadAssistantCounts,
  storeDutyMemory,
  useDutyMemory,
} from "../duty-memory.ts";

type Lists = Pick<AssistantDutyMemory, "duties" | "memories">;

const nothing: Lists = { duties: [], memories: [] };

/** What an assistant does by itself and remembers. Changes show at once; what the service knows counts in the end. */
export function useDutyMemoryChanges(botId: string) {
  const api = usePersonalBotsApi();
  const uid = useSignedInUid();
  const lists = useDutyMemory(botId) ?? nothing;
  const [problem, setProblem] = useState("");
  const underWay = useRef(0);

  useEffect(() => {
    loadAssistantCounts(api, uid, botId).catch(() => {
      if (!cachedDutyMemory(uid, botId)) setProblem("assistants.memoryLoadFailed");
    });
  }, [api, uid, botId]);

  const change = async (now: Partial<Lists>, send: () => Promise<unknown> | undefined) => {
    const before = cachedDutyMemory(uid, botId) ?? nothing;
    let hasFailed = false;
    setProblem("");
    storeDutyMemory(uid, botId, { ...before, ...now });
    underWay.current += 1;
    try {
      await send();
    } catch {
      hasFailed = true;
      setProblem("assistants.memoryChangeFailed");
    }
    underWay.current -= 1;
    // Sooner it would undo what is still on its way.
    if (underWay.current > 0) return;
    await loadAssistantCounts(api, uid, botId, { force: true }).catch(() => {
      if (hasFailed) storeDutyMemory(uid, botId, before);
    });
  };

  const { duties, memories } = lists;
  return {
    duties,
    memories,
    problem,
    turn: (duty: AssistantDuty, enabled: boolean) =>
      change({ duties: duties.map((one) => (one === duty ? { ...duty, enabled } : one)) }, () =>
        api?.changeDuty?.(botId, duty.id, duty.kind, enabled ? "resume" : "pause"),
      ),
    end: (duty: AssistantDuty) =>
      change({ duties: duties.filter((one) => one !== duty) }, () =>
        api?.changeDuty?.(botId, duty.id, duty.kind, "delete"),
      ),
    forget: (memory: AssistantMemory) =>
      change({ memories: memories.filter((one) => one !== memory) }, () =>
        api?.forgetMemory?.(botId, memory.id, memory.scope),
      ),
  };
}

/** What is remembered is written for agents, with light Markdown. */
const plainWords = (summary: string): string =>
  summary
    .replace(/\*\*(.+?)\*\*/gs, "$1")
    .replace(/`(.+?)`/gs, "$1")
    .replace(/\s+/g, " ")
    .trim();

interface PanelProps {
  bot: PersonalBot;
  section: "automations" | "memory";
  /** Leads to where alerts are set up. */
  onOpenAlerts: () => void;
}

export function AssistantAutomationsPanel({ bot, section, onOpenAlerts }: PanelProps) {
  const { t } = useTranslation();
  const { problem, ...lists } = useDutyMemoryChanges(bot.id);
  return (
    <>
      {section === "memory" ? (
        <Memories {...lists} />
      ) : (
        <Duties {...lists} onOpenAlerts={onOpenAlerts} />
      )}
      {problem && (
        <p className="editor-error" role="alert">
          {t(problem)}
        </p>
      )}
    </>
  );
}

type Changes = Omit<ReturnType<typeof useDutyMemoryChanges>, "problem">;

function Duties({ duties, turn, end, onOpenAlerts }: Changes & Pick<PanelProps, "onOpenAlerts">) {
  const { t } = useTranslation();
  const alerts = (
    <button type="button" className="button" onClick={onOpenAlerts}>
      <Icon name="bell" />
      {t("mates.setupAlertsEntry")}
    </button>
  );
  if (duties.length === 0) {
    return (
      <div className="quiet-empty">
        <Icon name="clock" />
        <p>{t("assistants.noDuties")}</p>
        {alerts}
      </div>
    );
  }
  return (
    <>
      <ul>
        {duties.map((duty) => (
          <DutyRow key={duty.id} duty={duty} turn={turn} end={end} />
        ))}
      </ul>
      <div>{alerts}</div>
    </>
  );
}

/** Something that an assistant does by itself. */
export function DutyRow({
  duty,
  turn,
  end,
}: { duty: AssistantDuty } & Pick<Changes, "turn" | "end">) {
  const { t } = useTranslation();
  const { title, enabled } = duty;
  return (
    <li className={enabled ? "duty" : "duty is-paused"}>
      <p dir="auto">{title}</p>
      <IconButton
        icon="trash"
        label={t("assistants.deleteDuty")}
        aria-label={`${t("assistants.deleteDuty")}: ${title}`}
        onClick={() => void end(duty)}
      />
      <Switch label={title} checked={enabled} onChange={(isOn) => void turn(duty, isOn)} />
    </li>
  );
}

function Memories({ memories, forget }: Changes) {
  const { t } = useTranslation();
  if (memories.length === 0) {
    return (
      <div className="quiet-empty">
        <Icon name="sparkle" />
        <p>{t("assistants.noMemories")}</p>
      </div>
    );
  }
  return (
    <ul>
      {memories.map((memory) => {
        const words = plainWords(memory.summary);
        return (
          <li key={`${memory.scope ?? ""}:${memory.id}`} className="memory">
            <p dir="auto">{words}</p>
            {memory.scope === "core" && (
              <span className="shared" data-tooltip={t("assistants.memorySharedTooltip")}>
                <Icon name="globe" />
                {t("assistants.memorySharedScope")}
              </span>
            )}
            <IconButton
              icon="trash"
              label={t("assistants.forgetMemory")}
              aria-label={`${t("assistants.forgetMemory")}: ${words}`}
              onClick={() => void forget(memory)}
            />
          </li>
        );
      })}
    </ul>
  );
}

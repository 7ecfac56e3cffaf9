import type { Translate } from "@zundra/localization/strings";
import type {
  AgentUpdateInfo,
  AgentUpdateOperation,
  AgentUpdatePlan,
} from "@zundra/protocol/records/updates";
import { type ReactNode, useState } from "react";
import { useBusyAction } from "../../kit/busy-action.ts";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";
import { Badge, Progress } from "../../kit/page-pieces.tsx";
import { SettingsGroup, SettingsRow } from "../../kit/settings-rows.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AgentUpdateDialog } from "./agent-update-dialog.tsx";
import { sourceText, updateResult } from "./update-texts.ts";
import { type AgentUpdates, useAgentUpdates } from "./use-agent-updates.ts";

/** The agents on this computer and their versions, and how each can be updated. */
export function AgentUpdatesSection() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const updates = useAgentUpdates();
  const [plan, setPlan] = useState<AgentUpdatePlan>();
  const { busy, run } = useBusyAction();
  const api = store.api?.agentUpdates;
  if (!api?.list) return null;
  const { rows = [], isChecking, hasFailed, check } = updates;
  const propose = (id: string) => void run(async () => setPlan(await api.plan?.(id)));
  const rowOf = (row: AgentUpdateInfo) => (
    <UpdateRow key={row.id} row={row} updates={updates} isBusy={busy} propose={propose} />
  );
  const tools = rows.filter(isTool).map(rowOf);
  const apps = rows.filter((row) => row.installed && isApp(row)).map(rowOf);
  const parts = rows.filter((row) => row.installed && isPart(row)).map(rowOf);
  return (
    <>
      <SettingsGroup
        id="agentUpdates"
        title={t("agentManagement.tools")}
        action={
          <button type="button" className="button quiet" disabled={isChecking} onClick={check}>
            {t(isChecking ? "agentManagement.checking" : "agentManagement.check")}
          </button>
        }
        note={
          hasFailed && (
            <span className="settings-error" role="alert">
              {t("agentManagement.loadError")}
            </span>
          )
        }
      >
        {tools.length > 0 && <div className="card">{tools}</div>}
      </SettingsGroup>
      <Rows title={t("agentManagement.apps")} note={t("agentManagement.appsNote")} rows={apps} />
      <Rows
        title={t("agentManagement.components")}
        note={t("agentManagement.componentsNote")}
        rows={parts}
      />
      {plan && <AgentUpdateDialog plan={plan} close={() => setPlan(undefined)} />}
    </>
  );
}

const isPart = ({ id }: AgentUpdateInfo) => id.startsWith("bundled-");
const isApp = ({ id }: AgentUpdateInfo) => id.endsWith("-app") || id.endsWith("-ide");

/** Who has no Antigravity can't get one for Linux. */
function isTool({ id, installed }: AgentUpdateInfo): boolean {
  if (!id.endsWith("-cli")) return false;
  const isMissing = id === "antigravity-cli" && installed === false;
  return !isMissing || document.documentElement.dataset.platform !== "linux";
}

function Rows({ title, note, rows }: { title: string; note: string; rows: ReactNode[] }) {
  if (rows.length === 0) return null;
  return (
    <SettingsGroup title={title} note={note}>
      <div className="card">{rows}</div>
    </SettingsGroup>
  );
}

interface UpdateRowProps {
  row: AgentUpdateInfo;
  updates: AgentUpdates;
  /** A plan is being made. */
  isBusy: boolean;
  propose: (id: string) => void;
}

function UpdateRow({ row, updates, isBusy, propose }: UpdateRowProps) {
  const { t } = useTranslation();
  const operation = updates.operations.get(row.id);
  const isRunning = operation !== undefined && !operation.complete;
  const isOpen = updates.openApps.get(row.id);
  const hasNews = row.updateAvailable && !isRunning;
  return (
    <SettingsRow
      icon={<AgentIcon agent={agentOf(row.id)} />}
      name={row.name}
      title={
        <>
          {row.name}
          {hasNews && <Badge tone="accent">{t("agentManagement.newVersion")}</Badge>}
        </>
      }
      description={!isRunning && factsOf(row, t)}
      control={
        isRunning ? (
          <CancelButton operation={operation} />
        ) : (
          !isPart(row) && (
            <>
              {isOpen !== undefined && (
                <span className="settings-row-note">
                  {t(isOpen ? "agentManagement.running" : "agentManagement.closed")}
                </span>
              )}
              <UpdateControl row={row} isBusy={isBusy} propose={propose} />
            </>
          )
        )
      }
    >
      {isRunning && (
        <>
          <output className="settings-row-description">
            {t(`agentManagement.status.${operation.state}`)}
          </output>
          <Progress label={row.name} />
        </>
      )}
      {operation?.complete && <Result operation={operation} />}
    </SettingsRow>
  );
}

const agentOf = (id: string) =>
  ["codex", "claude"].find((name) => id.includes(name)) ??
  (id === "bundled-antigravity" ? "zundra" : "other");

function factsOf(row: AgentUpdateInfo, t: Translate): string {
  if (row.installed === false) return t("agentManagement.notInstalled");
  const { version } = row;
  return [
    version === null
      ? t("agentManagement.versionUnknown")
      : t("agentManagement.version", { version }),
    sourceText(row.installSource, t),
  ].join(" · ");
}

function UpdateControl({ row, isBusy, propose }: Omit<UpdateRowProps, "updates">) {
  const { t } = useTranslation();
  if (row.updateAvailable === false) {
    return <span className="settings-row-note">{t("agentManagement.upToDate")}</span>;
  }
  const label =
    row.action === "update" ? "update" : row.installed === false ? "install" : "official";
  return (
    <button
      type="button"
      className="button"
      disabled={isBusy || !row.canUpdate}
      data-tooltip={row.canUpdate ? undefined : t("agentManagement.error.busy")}
      onClick={() => propose(row.id)}
    >
      {t(`agentManagement.${label}`)}
    </button>
  );
}

function CancelButton({ operation }: { operation: AgentUpdateOperation }) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { busy, run } = useBusyAction();
  const cancel = () => store.api?.agentUpdates?.cancel?.(operation.operationId);
  return (
    <button type="button" className="button" disabled={busy} onClick={() => void run(cancel)}>
      {t(busy ? "agentManagement.stopping" : "agentManagement.stop")}
    </button>
  );
}

function Result({ operation }: { operation: AgentUpdateOperation }) {
  const { t } = useTranslation();
  const { text, isProblem } = updateResult(operation, t);
  return (
    <div
      className={`settings-row-description${isProblem ? " settings-error" : ""}`}
      role={isProblem ? "alert" : "status"}
    >
      {text}
    </div>
  );
}

import type { Translate } from "@zundra/localization/strings";
import { agentEntry } from "../../facts/models/gemini-access.ts";
import { Badge } from "../../kit/page-pieces.tsx";
import { isSignedIn } from "../../store/agents/account-connections.ts";
import type { AccountAgent } from "../../store/agents/agents.ts";
import { useTranslation } from "../../store/language.tsx";
import type { AccountConnection, WorkspaceSnapshot } from "../../store/snapshot.ts";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AgentRow } from "./agent-row.tsx";
import { preparationView } from "./preparation-view.ts";
import { useDownloaded } from "./use-downloaded.ts";

interface AccountConnectionStripProps {
  agent: AccountAgent;
  label: string;
  connectedDesc: string;
  idleDesc: string;
}

/** An agent that works on the user's own account, and the way to sign in to it. */
export function AccountConnectionStrip({
  agent,
  label,
  connectedDesc,
  idleDesc,
}: AccountConnectionStripProps) {
  const { snapshot } = useWorkspace();
  const { t } = useTranslation();
  const isConnected = isSignedIn(snapshot, agent) && isReady(snapshot, agent);
  const connection = isConnected ? undefined : snapshot.accountConnections[agent];
  const isDownloaded = useDownloaded(snapshot.runtimePreparationDetails[agent]?.phase);
  const progress = connection && connectionProgress(snapshot, agent, connection, isDownloaded, t);
  return (
    <AgentRow
      agent={agent}
      label={label}
      description={isConnected ? connectedDesc : idleDesc}
      progress={progress}
      error={progress ? undefined : connection?.error}
      control={
        isConnected ? (
          <Badge tone="success">{t("general.connected")}</Badge>
        ) : (
          <ConnectionButton agent={agent} phase={connection?.phase} isActive={!!progress} />
        )
      }
    />
  );
}

function isReady({ settings }: WorkspaceSnapshot, agent: AccountAgent): boolean {
  const entry = agentEntry(settings, agent);
  return entry ? entry.ready && entry.available : true;
}

/** How far the sign-in has come, while it goes on. */
function connectionProgress(
  { settings, runtimePreparationDetails }: WorkspaceSnapshot,
  agent: AccountAgent,
  { phase, browserOpened }: AccountConnection,
  isDownloaded: boolean,
  t: Translate,
) {
  if (phase === "signing-in") {
    const text = t(browserOpened ? "accountConnect.browser" : "accountConnect.openingBrowser");
    return { text, hasBar: false };
  }
  if (phase !== "checking" && phase !== "preparing") return undefined;
  const isPreparing = phase === "preparing";
  const preparation = {
    progress: isPreparing ? runtimePreparationDetails[agent] : undefined,
    isDownloaded: isPreparing && isDownloaded,
    size: agentEntry(settings, agent)?.downloadBytes,
  };
  return { ...preparationView(preparation, t), hasBar: isPreparing };
}

interface ConnectionButtonProps {
  agent: AccountAgent;
  phase: AccountConnection["phase"] | undefined;
  isActive: boolean;
}

function ConnectionButton({ agent, phase, isActive }: ConnectionButtonProps) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { connectNativeAccount, cancelAccountConnection } = store.agents;
  const { ready, downloadBytes } = agentEntry(snapshot.settings, agent) ?? {};
  const size = Math.ceil((downloadBytes ?? 0) / 1024 / 1024);
  if (!store.api?.account?.connect) return null;
  return (
    <span data-account-agent={agent} data-phase={phase ?? "idle"}>
      {isActive ? (
        <button
          type="button"
          className="button"
          onClick={() => void cancelAccountConnection(agent).catch(store.notices.notifyError)}
        >
          {t("common.cancel")}
        </button>
      ) : (
        <button
          type="button"
          className="button"
          data-tooltip={
            !ready && size > 0 ? t("accountConnect.optionalDownload", { size }) : undefined
          }
          onClick={() => void connectNativeAccount(agent, { inline: true })}
        >
          {t(phase === "failed" ? "accountConnect.retry" : "accountConnect.action")}
        </button>
      )}
    </span>
  );
}

import { agentEntry } from "../../facts/models/gemini-access.ts";
import { Badge } from "../../kit/page-pieces.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { AgentRow } from "./agent-row.tsx";
import { preparationView } from "./preparation-view.ts";
import { useDownloaded } from "./use-downloaded.ts";

/** Our own agent needs no account, but its program must be there. */
export function ZundraRow() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const entry = agentEntry(snapshot.settings, "zundra");
  const details = snapshot.runtimePreparationDetails.zundra;
  const isDownloaded = useDownloaded(details?.phase);
  if (!entry) return null;
  const { ready, canPrepare, downloadBytes: size } = entry;
  const isBusy = details?.phase === "preparing" || details?.phase === "downloading";
  const hasFailed = !ready && details?.phase === "failed";
  return (
    <AgentRow
      agent="zundra"
      label="Zundra"
      description={t("local.agents.zundra")}
      progress={
        isBusy
          ? { ...preparationView({ progress: details, isDownloaded, size }, t), hasBar: true }
          : undefined
      }
      error={hasFailed ? details.error || t("runtime.failed") : undefined}
      control={
        isBusy ? (
          <button
            type="button"
            className="button"
            onClick={() => void store.agents.cancelPreparation("zundra")}
          >
            {t("common.cancel")}
          </button>
        ) : ready ? (
          <Badge tone="success">{t("accountConnect.cloudReady")}</Badge>
        ) : (
          canPrepare && (
            <button
              type="button"
              className="button"
              onClick={() => void store.agents.prepareAgent("zundra")}
            >
              {t(hasFailed ? "runtime.retry" : "runtime.prepare")}
            </button>
          )
        )
      }
    />
  );
}

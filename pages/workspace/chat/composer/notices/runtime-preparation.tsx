import { agentNameFor } from "@zundra/protocol/agents";
import { isZundraAgent } from "@zundra/protocol/engine-identity";
import type { ChatAgent } from "@zundra/protocol/records/choices";
import { useState } from "react";
import { agentEntry } from "../../../facts/models/gemini-access.ts";
import { announce } from "../../../kit/announce.ts";
import { Progress } from "../../../kit/page-pieces.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";

const megabytes = (bytes: number) => Math.ceil(Math.max(0, bytes) / 1024 / 1024);

/** How far the agent's program has come, in words and in percent. */
function usePreparation(agent: string) {
  const { t } = useTranslation();
  const { settings, runtimePreparations, runtimePreparationDetails } = useWorkspace().snapshot;
  const size = agentEntry(settings, agent)?.downloadBytes ?? 0;
  const details = runtimePreparationDetails[agent];
  const phase = details?.phase ?? runtimePreparations[agent];
  const isBusy = phase === "downloading" || phase === "preparing";
  // The same phase comes before the download, to look at this computer, and after it.
  const [isDownloaded, setDownloaded] = useState(false);
  if (phase === "downloading" ? !isDownloaded : isDownloaded && !isBusy) {
    setDownloaded(phase === "downloading");
  }

  if (phase === "downloading") {
    const percent = Math.max(0, Math.min(details?.percent ?? 0, 100));
    const total = details?.totalBytes ?? size;
    const downloaded = details?.downloadedBytes ?? (total * percent) / 100;
    const figures = { percent, downloaded: megabytes(downloaded), total: megabytes(total) };
    return { phase, isBusy, percent, text: t("runtime.downloading", figures) };
  }
  if (isBusy && isDownloaded) return { phase, isBusy, percent: 100, text: t("runtime.verify") };
  if (isBusy) return { phase, isBusy, text: t("accountConnect.checking") };
  if (phase === "failed") return { phase, isBusy, text: details?.error || t("runtime.failed") };
  const needed = { components: agentNameFor(agent), size: megabytes(size) };
  return { phase, isBusy, text: t("runtime.required", needed) };
}

interface RuntimePreparationNoticeProps {
  agent: string;
  onReady?: () => void;
}

/** What an agent needs on this computer, and the way to it. */
export function RuntimePreparationNotice({ agent, onReady }: RuntimePreparationNoticeProps) {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const id = (isZundraAgent(agent) ? "zundra" : agent) as ChatAgent;
  const { phase, isBusy, percent, text } = usePreparation(id);
  const prepare = async () => {
    if (!(await store.agents.prepareAgent(id))) return;
    announce(`${agentNameFor(id)}: ${t("agentManagement.status.ready")}`);
    onReady?.();
  };
  return (
    // Nobody wants to hear every percent.
    <output
      className={`composer-status agent-preparation ${isBusy ? "" : "is-call"}`.trimEnd()}
      aria-live={isBusy ? "off" : undefined}
    >
      <span>{text}</span>
      {isBusy ? (
        <>
          <Progress label={agentNameFor(id)} value={percent} />
          <button
            type="button"
            className="button"
            onClick={() => void store.agents.cancelPreparation(id)}
          >
            {t("common.cancel")}
          </button>
        </>
      ) : (
        <button type="button" className="button primary" onClick={() => void prepare()}>
          {t(phase === "failed" ? "runtime.retry" : "runtime.prepare")}
        </button>
      )}
    </output>
  );
}

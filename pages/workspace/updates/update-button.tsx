import { useState } from "react";
import { IconButton } from "../kit/icon-button.tsx";
import { lateView } from "../kit/late-view.tsx";
import { useTranslation } from "../store/language.tsx";
import { isWebClient } from "../store/page/is-web-client.ts";
import { useWorkspace } from "../store/workspace-context.tsx";
import { useUpdates } from "./use-updates.ts";

const WebUpdateButton = lateView(
  async () => (await import("./web/web-update-button.tsx")).WebUpdateButton,
);

/** Stands in the sidebar while an update waits and nothing else is going on. */
export function UpdateButton() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const { pages, program, isBlocked, setPages } = useUpdates();
  const [isWorking, setIsWorking] = useState(false);
  if (!pages && !program && isWebClient(store)) return <WebUpdateButton isBlocked={isBlocked} />;
  const needsRestart = program?.phase === "ready";
  if (isBlocked || !(needsRestart || pages?.prepared)) return null;

  const update = async () => {
    const { uiUpdates, appUpdates } = store.api ?? {};
    if (needsRestart) await appUpdates?.install?.();
    else if ((await uiUpdates?.activate?.()) && pages) setPages({ ...pages, prepared: null });
  };
  const press = () => {
    setIsWorking(true);
    update()
      .catch(() => store.setNotice(t("appUpdate.failed"), true))
      .finally(() => setIsWorking(false));
  };
  return (
    <IconButton
      icon="downloadSolid"
      className="sidebar-update-btn"
      label={t(needsRestart ? "appUpdate.restartTip" : "appUpdate.applyTip")}
      disabled={isWorking}
      onClick={press}
    />
  );
}

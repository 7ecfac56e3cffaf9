import type { CloudStorageStatus } from "@zundra/protocol/records/billing";
import { useEffect, useState } from "react";
import { chatOrConfig } from "../../../facts/open-chat.ts";
import { useLocalBridgeStatus } from "../../../kit/devices/bridge-status.ts";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { ComposerNotice } from "./composer-notice.tsx";

/** In milliseconds. */
const lookPause = 60_000;

function useStorageStatus(): CloudStorageStatus | undefined {
  const { store, snapshot } = useWorkspace();
  const { status: ask } = store.api?.cloudStorage ?? {};
  const uid = snapshot.identity.user?.uid;
  const [known, setKnown] = useState<{ uid: string; status: CloudStorageStatus }>();
  useEffect(() => {
    if (!ask || !uid) return undefined;
    let isShown = true;
    const look = () =>
      void ask().then(
        (status) => isShown && setKnown({ uid, status }),
        () => undefined,
      );
    look();
    const timer = setInterval(look, lookPause);
    return () => {
      isShown = false;
      clearInterval(timer);
    };
  }, [ask, uid]);
  return known?.uid === uid ? known?.status : undefined;
}

/** The cloud has no room left for files. */
export function StorageNotice() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const status = useStorageStatus();
  const bridge = useLocalBridgeStatus(store);
  const { workspaceId } = chatOrConfig(snapshot) as { workspaceId?: string };
  const mount = bridge?.mounts.find((each) => each.workspaceId === workspaceId);
  const isPaused = mount?.lastError?.includes("storage_quota_exceeded") === true;
  const isFull = isPaused || status?.readOnly || snapshot.notice?.kind === "storage-quota";
  if (!isFull || !store.api?.cloudStorage) return null;
  const { keepFilesLocal } = store.api.projects ?? {};
  const open = (settingsSection: string) =>
    store.ui.setUi({ settingsOpen: true, settingsTab: "general", settingsSection });
  const keep = () => {
    if (workspaceId) keepFilesLocal?.(workspaceId).catch(store.notices.notifyError);
  };
  const date =
    status?.graceEndsAt &&
    new Date(status.graceEndsAt).toLocaleDateString(document.documentElement.lang, {
      dateStyle: "medium",
    });
  return (
    <ComposerNotice
      icon="alert"
      actions={
        <>
          <button type="button" className="button" onClick={() => open("zundra-plans")}>
            {t("storage.upgrade")}
          </button>
          {keepFilesLocal && isPaused && (
            <button type="button" className="button" onClick={keep}>
              {t("storage.keepFilesLocal")}
            </button>
          )}
          <button type="button" className="button" onClick={() => open("cloud-storage")}>
            {t("storage.manage")}
          </button>
        </>
      }
    >
      {t("storage.paused")}
      {date && ` · ${t("storage.grace", { date })}`}
    </ComposerNotice>
  );
}

import { isChatActive } from "@zundra/protocol/chat-list";
import { useState } from "react";
import { useTranslation } from "../../../store/language.tsx";
import { chatProjectContext } from "../../../store/projects/chat-project-context.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { ComposerNotice } from "./composer-notice.tsx";

/** The chat's device is away, but another one has the same files. */
export function ReplicaNotice() {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const { chat, attachments } = snapshot;
  const { switchReplica } = store.api?.chats ?? {};
  const { workspaceId, storageMode } = (chat ?? {}) as {
    workspaceId?: string;
    storageMode?: string;
  };
  if (!chat || storageMode !== "local" || !switchReplica) return null;
  const { replicas = [] } = chatProjectContext(snapshot)?.project ?? {};
  const own = replicas.find((copy) => copy.workspaceId === workspaceId);
  const other = replicas.find((copy) => copy.workspaceId !== workspaceId && copy.online);
  if (!other || own?.online) return null;

  const { headCommit, dirtyCount } = stateOf(own);
  const isSame =
    headCommit !== undefined &&
    headCommit === stateOf(other).headCommit &&
    dirtyCount === 0 &&
    stateOf(other).dirtyCount === 0;
  const goOn = async () => {
    setBusy(true);
    try {
      await switchReplica(chat.id, other.workspaceId, other.deviceId);
      await store.projects.refreshProjects();
    } catch (error) {
      store.notices.notifyError(error);
    }
    setBusy(false);
  };
  return (
    <ComposerNotice
      actions={
        isSame && (
          <button
            type="button"
            className="button"
            disabled={isBusy || isChatActive(chat) || attachments.length > 0}
            onClick={() => void goOn()}
          >
            {t("bridge.useReplica", { device: other.deviceName ?? t("devices.generic") })}
          </button>
        )
      }
    >
      {t(isSame ? "bridge.replicaReady" : "bridge.replicaSyncRequired")}
    </ComposerNotice>
  );
}

/** Of its Git repository. */
const stateOf = (copy: object | undefined) =>
  (copy ?? {}) as { headCommit?: string; dirtyCount?: number };

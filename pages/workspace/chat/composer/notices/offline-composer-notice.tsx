import { useState } from "react";
import { hasContent } from "../../../store/drafts/draft-keys.ts";
import { useTranslation } from "../../../store/language.tsx";
import { chatProjectContext } from "../../../store/projects/chat-project-context.ts";
import type { WorkspaceSnapshot } from "../../../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../../../store/workspace-context.tsx";
import { ComposerNotice } from "./composer-notice.tsx";

/** Why the last message of the open chat couldn't be sent, if its device was the reason. */
function relayCode(snapshot: WorkspaceSnapshot): string | undefined {
  const { offlineRelay, selected, stagedChatId } = snapshot;
  if (!offlineRelay || offlineRelay.chatId !== (selected ?? stagedChatId ?? "")) return undefined;
  const project = chatProjectContext(snapshot)?.project;
  const isTold = project?.storageMode === "local" && project.available === false;
  const { code } = offlineRelay;
  // The toolbar says so already.
  return isTold && code === "local_workspace_requires_device" ? undefined : code;
}

/** The device that was to work, or to pay, is away: what can be done with the message. */
export function OfflineComposerNotice() {
  const { store } = useWorkspace();
  const { t } = useTranslation();
  const code = useWorkspaceValue(relayCode);
  const hasMessage = useWorkspaceValue(hasContent);
  const [isBusy, setBusy] = useState(false);
  if (!code) return null;
  const queue = async () => {
    setBusy(true);
    await store.waking.queueForWake();
    setBusy(false);
  };
  const isAccount = code === "native_account_device_offline";
  const switchSource = () =>
    store.ui.setUi({
      settingsOpen: true,
      settingsTab: isAccount ? "models" : "general",
      settingsSection: isAccount ? "agentAccounts" : "google-billing",
    });
  const isAboutPaying = code === "subscription_device_offline";
  return (
    <ComposerNotice
      actions={
        <>
          {hasMessage && (
            <button type="button" className="button" disabled={isBusy} onClick={() => void queue()}>
              {t("shell.queueForWake")}
            </button>
          )}
          <button type="button" className="button" onClick={switchSource}>
            {t("feedback.action.switchSource")}
          </button>
        </>
      }
    >
      {t(isAboutPaying ? "bridge.subscriptionOfflineBanner" : "shell.offlineHistory")}
    </ComposerNotice>
  );
}

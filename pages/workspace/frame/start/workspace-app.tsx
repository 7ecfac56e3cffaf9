import { useEffect, useRef } from "react";
import { TooltipLayer } from "../../kit/tooltips/tooltip-layer.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { pageQuery } from "./page-query.ts";
import { RenderErrorScreen } from "./render-error-screen.tsx";
import { type LoadShell, WorkspaceGate } from "./workspace-gate.tsx";

const billingReturns = ["plans", "success", "cancelled", "returned"];
const changedPlans = ["success", "returned"];

/** Whoever comes back from paying finds their plan, once. */
function useBillingReturn(): void {
  const { store, snapshot } = useWorkspace();
  const { identity, initialized } = snapshot;
  const uid = identity.status === "signed-in" ? identity.user?.uid : undefined;
  const welcomed = useRef<string>(undefined);

  useEffect(() => {
    const billing = pageQuery("billing") ?? "";
    if (!uid || !initialized || uid === welcomed.current) return;
    if (!billingReturns.includes(billing)) return;
    welcomed.current = uid;
    store.ui.setUi({
      settingsOpen: true,
      settingsTab: "account",
      settingsSection: "zundra-plans",
    });
    if (changedPlans.includes(billing)) {
      store.settings.refreshSettings().catch(store.notices.notifyError);
    }
  }, [store, uid, initialized]);
}

/** All that the page shows, with what must hold whatever that is. */
export function WorkspaceApp({ loadShell }: { loadShell?: LoadShell | undefined }) {
  const { store, snapshot } = useWorkspace();
  const { identity, selected, settingsOpen, settingsTab } = snapshot;
  useBillingReturn();

  const place = [identity.status, identity.user?.uid, selected, settingsOpen && settingsTab];
  const closeAll = (isAgain: boolean) => {
    store.ui.setUi({
      settingsOpen: false,
      searchShown: false,
      draftsShown: false,
      exportChatId: null,
      shareChatId: null,
      shareArtifactHint: null,
    });
    if (isAgain) store.chats.newChat();
  };

  return (
    <RenderErrorScreen resetKey={place.map((part) => part || "").join(":")} onReset={closeAll}>
      <WorkspaceGate loadShell={loadShell} />
      <TooltipLayer />
    </RenderErrorScreen>
  );
}

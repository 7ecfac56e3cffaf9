import { lazy, memo, Suspense, useEffect } from "react";
import type { ComponentType } from "react";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";
import { LoginScreen } from "./login-screen.tsx";
import { StartupSplash } from "./startup-splash.tsx";

export type Shell = ComponentType;

/** Whoever signs in first needs no menus yet. */
const MenuHost = lazy(async () => ({
  default: (await import("../kit/menus/menu-host.tsx")).MenuHost,
}));

/** Tells the main process that the page can be seen: its window may have waited for it. */
function AppReadySignal() {
  const { store } = useWorkspace();
  useEffect(() => store.api?.app?.ready?.(), [store]);
  return null;
}

function NoShell(): never {
  throw new Error("The client shell does not match this host.");
}

function placeOf({ identity, initialized }: WorkspaceSnapshot): "start-up" | "login" | "workspace" {
  if (identity.status === "checking") return "start-up";
  if (identity.status !== "signed-in") return "login";
  return initialized ? "workspace" : "start-up";
}

interface WorkspaceGateProps {
  Shell?: Shell | undefined;
}

/**
 * Lets nobody into the workspace who isn't signed in; without anybody to ask it shows itself. The
 * whole workspace hangs on it, so it is drawn again only when another place is shown.
 */
export const WorkspaceGate = memo(function WorkspaceGate({ Shell = NoShell }: WorkspaceGateProps) {
  const { store } = useWorkspace();
  const place = useWorkspaceValue(placeOf);

  if (store.api && place === "start-up") return <StartupSplash />;
  if (store.api && place === "login") {
    return (
      <>
        <LoginScreen />
        <AppReadySignal />
      </>
    );
  }
  return (
    <Suspense fallback={<StartupSplash />}>
      <MenuHost>
        <Shell />
        <AppReadySignal />
      </MenuHost>
    </Suspense>
  );
});

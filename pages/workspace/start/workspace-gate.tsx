import { lazy, Suspense, useEffect } from "react";
import type { ComponentType } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";
import { LoginScreen } from "./login-screen.tsx";
import { StartupSplash } from "./startup-splash.tsx";

export type Shell = ComponentType;

/** Whoever signs in first needs no menus yet. */
const MenuHost = lazy(async () => ({ default: (await import("../kit/menu-host.tsx")).MenuHost }));

/** Tells the main process that the page can be seen: its window may have waited for it. */
function AppReadySignal() {
  const { store } = useWorkspace();
  useEffect(() => store.api?.app?.ready?.(), [store]);
  return null;
}

function NoShell(): never {
  throw new Error("The client shell does not match this host.");
}

/** Lets nobody into the workspace who isn't signed in; without anybody to ask it shows itself. */
export function WorkspaceGate({ Shell = NoShell }: { Shell?: Shell | undefined }) {
  const { store, snapshot } = useWorkspace();
  const { identity, initialized } = snapshot;
  const isSignedIn = identity.status === "signed-in";

  if (store.api && (identity.status === "checking" || (isSignedIn && !initialized))) {
    return <StartupSplash />;
  }
  if (store.api && !isSignedIn) {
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
}

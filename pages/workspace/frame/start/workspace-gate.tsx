import { Fragment, memo, useEffect, useState } from "react";
import type { ComponentType } from "react";
import type { WorkspaceSnapshot } from "../../store/snapshot.ts";
import type { WorkspaceApi } from "../../store/workspace-api.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import { LoginScreen } from "./login-screen.tsx";
import { StartupSplash } from "./startup-splash.tsx";

export type LoadShell = () => Promise<ComponentType>;

/** Whoever signs in first needs neither the workspace nor its menus yet; assistants need a service. */
async function loadWorkspace(loadShell: LoadShell, api: WorkspaceApi | undefined) {
  const [{ MenuHost }, Shell, assistants] = await Promise.all([
    import("../../kit/menus/menu-host.tsx"),
    loadShell(),
    api?.personalBots && import("../../assistants/assistants-provider.tsx"),
  ]);
  return { MenuHost, Shell, AssistantsProvider: assistants?.AssistantsProvider ?? Fragment };
}

type LoadedWorkspace = Awaited<ReturnType<typeof loadWorkspace>>;

/** Not by React's `lazy`: it holds back for up to 0.3 s what took the place of a start-up screen. */
function useLoadedWorkspace(loadShell: LoadShell, isWanted: boolean): LoadedWorkspace | undefined {
  const { store } = useWorkspace();
  const [loaded, setLoaded] = useState<LoadedWorkspace>();
  const [failure, setFailure] = useState<{ error: unknown }>();
  useEffect(() => {
    if (!isWanted) return;
    loadWorkspace(loadShell, store.api).then(setLoaded, (error: unknown) => setFailure({ error }));
  }, [store, loadShell, isWanted]);
  if (failure) throw failure.error;
  return loaded;
}

/** Tells the main process that the page can be seen: its window may have waited for it. */
function AppReadySignal() {
  const { store } = useWorkspace();
  useEffect(() => store.api?.app?.ready?.(), [store]);
  return null;
}

/** After this long it isn't the page that keeps the user waiting. */
const slowStartMs = 4000;

/** Tells the same when the workspace could be shown, and only its service takes its time: newer pages prove themselves by it. */
function SlowStartSignal({ loadShell }: { loadShell: LoadShell }) {
  const { store } = useWorkspace();
  useEffect(() => {
    const tell = () =>
      void loadWorkspace(loadShell, store.api).then(
        () => store.api?.app?.ready?.(),
        () => undefined,
      );
    const timer = setTimeout(tell, slowStartMs);
    return () => clearTimeout(timer);
  }, [store, loadShell]);
  return null;
}

const noShell: LoadShell = async () => {
  throw new Error("The client shell does not match this host.");
};

/** From then on the workspace is fetched, while what belongs to the account is still being read. */
const isAccountKnown = ({ identity }: WorkspaceSnapshot) => identity.status === "signed-in";

function placeOf({ identity, initialized }: WorkspaceSnapshot): "start-up" | "login" | "workspace" {
  if (identity.status === "checking") return "start-up";
  if (identity.status !== "signed-in") return "login";
  return initialized ? "workspace" : "start-up";
}

interface WorkspaceGateProps {
  loadShell?: LoadShell | undefined;
}

/**
 * Lets nobody into the workspace who isn't signed in; without anybody to ask it shows itself. The
 * whole workspace hangs on it, so it is drawn again only when another place is shown.
 */
export const WorkspaceGate = memo(function WorkspaceGate({
  loadShell = noShell,
}: WorkspaceGateProps) {
  const { store } = useWorkspace();
  const place = useWorkspaceValue(placeOf);
  const isOpen = !store.api || place === "workspace";
  const isKnown = useWorkspaceValue(isAccountKnown);
  const workspace = useLoadedWorkspace(loadShell, isOpen || isKnown);

  if (!isOpen && place === "login") {
    return (
      <>
        <LoginScreen />
        <AppReadySignal />
      </>
    );
  }
  if (!isOpen || !workspace) {
    return (
      <>
        <StartupSplash />
        <SlowStartSignal loadShell={loadShell} />
      </>
    );
  }
  const { MenuHost, Shell, AssistantsProvider } = workspace;
  return (
    <MenuHost>
      <AssistantsProvider>
        <Shell />
      </AssistantsProvider>
      <AppReadySignal />
    </MenuHost>
  );
});

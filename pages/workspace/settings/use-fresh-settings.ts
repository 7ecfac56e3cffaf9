import { useEffect } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";

/** Reads the settings anew with each page, and when the user comes back from elsewhere. */
export function useFreshSettings(tab: string | undefined): void {
  const { store } = useWorkspace();
  useEffect(() => {
    const refresh = () => {
      store.settings.refreshSettings({ refreshModels: tab === "models" }).catch(() => undefined);
    };
    refresh();
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [store, tab]);
}

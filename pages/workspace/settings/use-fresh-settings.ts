import { useEffect } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";

/** Reads the settings anew with each page, and when the user comes back from elsewhere. */
export function useFreshSettings(tab: string | undefined): void {
  const { store } = useWorkspace();
  useEffect(() => {
    const refresh = () => {
      const { modelsSource } = store.getSnapshot().settings;
      const refreshModels = tab === "models" && modelsSource !== "catalog";
      store.settings.refreshSettings({ refreshModels }).catch(() => undefined);
    };
    refresh();
    window.addEventListener("focus", refresh);
    return () => window.removeEventListener("focus", refresh);
  }, [store, tab]);
}

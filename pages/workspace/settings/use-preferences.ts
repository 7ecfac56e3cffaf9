import type { Preferences } from "@zundra/protocol/records/preferences";
import { useWorkspace } from "../store/workspace-context.tsx";

/** What the user has set, and how that is changed. The store itself tells of a change that failed. */
export function usePreferences() {
  const { store, snapshot } = useWorkspace();
  const change = (patch: Partial<Preferences>): void => {
    store.settings.updatePreferences(patch).catch(() => undefined);
  };
  return [snapshot.settings.preferences, change] as const;
}

import type { Notices } from "./notices.ts";
import type { Settings } from "./settings.ts";
import type { StartUp } from "./start-up.ts";
import type { Ui } from "./ui.ts";
import type { WorkspaceApi } from "./workspace-api.ts";
import type { WorkspaceState } from "./workspace-state.ts";

interface Listeners {
  state: Pick<WorkspaceState, "commit">;
  startUp: Pick<StartUp, "runtimeChanged" | "identityChanged">;
  settings: Pick<Settings, "preferencesChanged">;
  ui: Pick<Ui, "setUi">;
  notices: Pick<Notices, "setNotice">;
}

/** Brings everything that the page hears to the family that it concerns. */
export function listen(
  { runtime, identity, app, onLifecycleError }: WorkspaceApi,
  { state, startUp, settings, ui, notices }: Listeners,
): (() => void)[] {
  const subscriptions = [
    runtime?.onChange?.(startUp.runtimeChanged),
    identity?.onChange?.(startUp.identityChanged),
    app?.onWindowState?.(({ active }) => state.commit({ windowActive: active })),
    app?.onPreferences?.(settings.preferencesChanged),
    app?.onSettings?.(() => ui.setUi({ settingsOpen: true })),
    app?.onDeepLink?.((link) => {
      if (link.kind !== "settings") return;
      const { tab, section } = link;
      ui.setUi({ settingsOpen: true, settingsTab: tab, settingsSection: section ?? null });
    }),
    onLifecycleError?.((message) => notices.setNotice(message, true)),
  ];
  return subscriptions.filter((unsubscribe) => unsubscribe !== undefined);
}

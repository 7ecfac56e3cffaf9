import type { StartUp } from "../page/start-up.ts";
import type { WorkspaceApi, WorkspaceEvent } from "../workspace-api.ts";
import type { WorkspaceController } from "../workspace-controller.ts";
import type { WorkspaceState } from "../workspace-state.ts";
import type { Links } from "./links.ts";

type Family =
  | "settings"
  | "agents"
  | "ui"
  | "notices"
  | "composer"
  | "chats"
  | "canvas"
  | "browser"
  | "handovers"
  | "sideQuestions"
  | "sharedFolders";

interface Listeners {
  families: Pick<WorkspaceController, Family>;
  state: WorkspaceState;
  links: Links;
  startUp: Pick<StartUp, "runtimeChanged" | "identityChanged">;
  hearWorkbench: (event: WorkspaceEvent) => void;
}

/** Brings everything that the page hears to the family that it concerns. */
export function listen(
  { runtime, identity, app, drafts, notifications, chats: chatEvents, ...api }: WorkspaceApi,
  { state, startUp, links, families, hearWorkbench }: Listeners,
): (() => void)[] {
  const { agents, settings, ui, notices, composer, chats, canvas, browser } = families;
  const { sideQuestions, handovers, sharedFolders } = families;
  const isSignedIn = () => !identity || state.getSnapshot().identity.status === "signed-in";
  const subscriptions = [
    runtime?.onChange?.(startUp.runtimeChanged),
    identity?.onChange?.(startUp.identityChanged),
    chatEvents?.onEvent?.((event) => {
      if (isSignedIn()) state.inFrame(() => hearWorkbench(event));
    }),
    api.agentTasks?.onSideQuestionEvent?.((event) =>
      state.inFrame(() => sideQuestions.eventHeard(event)),
    ),
    api.browser?.onState?.((tab) => state.inFrame(() => browser.tabChanged(tab))),
    api.browser?.onOpenTab?.(browser.tabRequested),
    api.browser?.onQuote?.(browser.pageQuoted),
    api.browser?.onShortcut?.(browser.shortcutPressed),
    api.browser?.onDownloaded?.(browser.fileCame),
    api.browser?.onReveal?.((tab) => void handovers.tabAskedFor(tab)),
    api.browser?.onHandover?.((asked) => handovers.syncBrowserHandovers([asked])),
    api.computer?.onHandover?.((asked) => handovers.syncComputerHandovers([asked])),
    api.localBridge?.onConflicts?.(sharedFolders.conflictsFound),
    api.localBridge?.onStatus?.(sharedFolders.statusChanged),
    drafts?.onOpen?.(() => ui.setUi({ draftsShown: true })),
    drafts?.onChange?.((news) => state.inFrame(() => composer.takeNews(news))),
    drafts?.onRestore?.((key) => void chats.restoreDraft(key)),
    notifications?.onTarget?.(() => void chats.takeNotificationTarget()),
    app?.onWindowState?.(({ active }) => state.commit({ windowActive: active })),
    app?.onPreferences?.(settings.preferencesChanged),
    app?.onSettings?.(() => ui.setUi({ settingsOpen: true })),
    app?.onNewChat?.(() => {
      ui.setUi({ settingsOpen: false, searchShown: false });
      chats.newChat();
    }),
    app?.onResetLayout?.(() => canvas.resetLayout()),
    app?.onDeepLink?.(links.follow),
    ui.followOtherWindows(),
    agents.followOtherWindows(),
    api.onLifecycleError?.((message) => notices.setNotice(message, true)),
  ];
  return subscriptions.filter((unsubscribe) => unsubscribe !== undefined);
}

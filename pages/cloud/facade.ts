import type { CloudServiceAddresses } from "@zundra/protocol/page-api/groups/workspace-cloud";
import type { WorkspaceApi, WorkspaceEvent } from "../workspace/store/workspace-api.ts";
import { Accounts } from "./accounts.ts";
import { assistantsGroup } from "./assistants/assistants-group.ts";
import { agentTasksGroup } from "./chats/agent-tasks-group.ts";
import { billingGroup } from "./billing/billing-group.ts";
import { googleAccountGroup } from "./billing/google-account-group.ts";
import { ChatsOfThisDevice } from "./chats/chat-additions.ts";
import { ChatNews } from "./chats/chat-news.ts";
import { chatView } from "./chats/chat-view.ts";
import { chatsGroup } from "./chats/chats-group.ts";
import { codeSearchGroup } from "./chats/code-search.ts";
import { goalsGroup } from "./chats/goals-group.ts";
import { handoversGroup } from "./chats/handovers-group.ts";
import { schedulesGroup } from "./chats/schedules-group.ts";
import { sharesGroup } from "./chats/shares-group.ts";
import { firstPaint } from "./chats/first-paint.ts";
import { extensionsGroup } from "./extensions/extensions-group.ts";
import { draftsGroup } from "./drafts/drafts-group.ts";
import { devicesGroup } from "./devices/devices-group.ts";
import { deviceIdOf } from "./device-id.ts";
import type { FacadeContext, FacadeGroups } from "./facade-context.ts";
import { relayHostNews } from "./host-news.ts";
import { Identity } from "./identity.ts";
import { chatDirectoriesGroup } from "./projects/chat-directories.ts";
import { gitGroup } from "./projects/git-group.ts";
import { projectsGroup } from "./projects/projects-group.ts";
import { workspacePreviewGroup } from "./projects/workspace-preview.ts";
import { searchGroup } from "./search/search-group.ts";
import { WorkspaceSessionClient } from "./session/session-client.ts";
import { queueGroup } from "./queue/queue-group.ts";
import { Configuration } from "./settings/configuration.ts";
import { PageSettings } from "./settings/page-settings.ts";
import { settingsGroups } from "./settings/settings-group.ts";
import { usageGroup } from "./usage/usage-group.ts";
import { tellWorkspaceNews } from "./workspace-news.ts";

/** What is about this computer, whichever chats the page shows. */
const ofTheHost = [
  "bridgeApiVersion",
  "onLifecycleError",
  "runtime",
  "browser",
  "computer",
  "notifications",
  "surfaces",
  "gateway",
  "agentApps",
  "agentUpdates",
  "appUpdates",
  "uiUpdates",
  "updates",
  "account",
  "localBridge",
  "deviceHistory",
  "projectPreviews",
  "dailyVignette",
  "chatExport",
  "shareRuntime",
  "workspaceCloud",
] as const satisfies readonly (keyof WorkspaceApi)[];

/** A later group takes the place of an earlier one with the same name. */
const groups: readonly FacadeGroups[] = [
  settingsGroups,
  queueGroup,
  agentTasksGroup,
  draftsGroup,
  devicesGroup,
  projectsGroup,
  searchGroup,
  goalsGroup,
  schedulesGroup,
  sharesGroup,
  codeSearchGroup,
  extensionsGroup,
  gitGroup,
  chatDirectoriesGroup,
  usageGroup,
  billingGroup,
  googleAccountGroup,
  assistantsGroup,
  handoversGroup,
  workspacePreviewGroup,
];

export interface CloudWorkspaceOptions {
  /** The main process. */
  host: WorkspaceApi;
  service: CloudServiceAddresses;
  /** The chat that the page was opened for. */
  pageChat?: string | undefined;
  storage?: Pick<Storage, "getItem" | "setItem">;
  /** Where the page hears of its network and its focus. */
  events?: EventTarget;
  isOnline?: () => boolean | undefined;
}

/** What pages work against where a workspace service is configured: the account's workspace, on every device the same. */
export function createCloudWorkspaceApi(options: CloudWorkspaceOptions): WorkspaceApi {
  const { host, service, pageChat, isOnline } = options;
  const { storage = localStorage, events = globalThis } = options;
  const request = host.workspaceCloud?.request;
  const { identity: signIn } = host;
  if (!request || !signIn) throw new Error("The program has no line to the cloud workspace.");

  const listeners = new Set<(event: WorkspaceEvent) => void>();
  const disposers: (() => void)[] = [];
  const beforeSignOut: (() => Promise<void>)[] = [];
  const beforeLeaving: (() => Promise<unknown>)[] = [];
  const accounts = new Accounts({
    chatId: pageChat,
    connect: (uid) =>
      new WorkspaceSessionClient(
        service.origin,
        {
          uid,
          events,
          blobHostSuffix: service.blobHostSuffix,
          ...(isOnline && { online: isOnline }),
          nativeRequest: (...asked) => request(uid, ...asked),
        },
        service.streamOrigin,
      ),
  });
  const emit = (event: WorkspaceEvent) => {
    // A page that doesn't know yet who is signed in would take it for the one before.
    if (!identity.isTold) return;
    for (const listener of listeners) listener(event);
  };
  const common = {
    host,
    service,
    events,
    deviceId: deviceIdOf(storage),
    account: accounts.account,
    signedIn: accounts.signedIn,
    onAccount: accounts.onAccount,
    onDispose: (end: () => void) => void disposers.push(end),
    beforeSignOut: (work: () => Promise<void>) => void beforeSignOut.push(work),
    beforeLeaving: (work: () => Promise<unknown>) => void beforeLeaving.push(work),
    prepareToLeave: async () => {
      await Promise.allSettled(beforeLeaving.map((work) => work()));
    },
    emit,
    synced: (source: string) => emit({ type: "workspace-sync-state", source, state: "synced" }),
    unavailable: (source: string, message: string) =>
      emit({ type: "workspace-sync-state", source, state: "unavailable", message }),
  };
  const configuration = new Configuration(common);
  const additions = new ChatsOfThisDevice(common);
  const news = new ChatNews(common, additions);
  const context: FacadeContext = {
    ...common,
    configuration,
    request: (...asked) => accounts.account().client.request(...asked),
    present: async (document) =>
      chatView(document, await additions.read(document, accounts.account())),
    onChatAtRest: news.onChatAtRest,
  };
  const pageSettings = new PageSettings(context);
  const cachedWorkspace = firstPaint({ context, configuration, pageChat });
  tellWorkspaceNews(context);
  relayHostNews(context, { additions, news });
  const refresh = () => configuration.refresh("now");
  for (const type of ["online", "focus"]) {
    events.addEventListener(type, refresh);
    disposers.push(() => events.removeEventListener(type, refresh));
  }
  const seen = () => {
    const { client } = accounts.signedIn() ?? {};
    const chatId = news.shownChat;
    if (!client || chatId === null || !client.documents.live(chatId)?.chat.unread) return;
    // Whoever comes back sees what the service called them for.
    client.outbox.patchOfflineAware(chatId, { unread: false }).catch(() => undefined);
  };
  events.addEventListener("focus", seen);
  disposers.push(() => events.removeEventListener("focus", seen));
  const served = groups.map((group) => group(context));

  // Everything that begins with an account is there: now somebody may be signed in.
  const identity = new Identity({
    identity: signIn,
    accounts,
    ready: () => pageSettings.ready,
    beforeSignOut,
  });
  configuration.onRead(({ settings }, { uid }) =>
    identity.adoptEntitlements(settings.entitlements, uid),
  );

  const { onPreferences: _own, ...app } = host.app ?? {};
  return Object.assign(
    Object.fromEntries(ofTheHost.filter((name) => host[name]).map((name) => [name, host[name]])),
    { app, identity: identity.group, workspaceStorage: pageSettings.storage, cachedWorkspace },
    ...served,
    {
      chats: chatsGroup({
        context,
        additions,
        news,
        onEvent: (listener) => {
          const own = (event: WorkspaceEvent) => listener(event);
          listeners.add(own);
          return () => void listeners.delete(own);
        },
      }),
      dispose: () => {
        listeners.clear();
        for (const end of disposers.splice(0)) end();
        identity.dispose();
        accounts.dispose();
      },
    } satisfies WorkspaceApi,
  ) as WorkspaceApi;
}

import { join } from "node:path";
import { gatewayDistPath } from "@zundra/gateway/home";
import { createResearch } from "@zundra/gateway/research/research";
import type { ChatAttachment } from "@zundra/protocol/records/attachment";
import type { NotificationTarget } from "@zundra/protocol/records/notifications";
import { settings } from "@zundra/protocol/settings";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { pageOrigin } from "@zundra/shell/page/page-files";
import { forwardEvents } from "../event-forwarding.ts";
import { removeTemporaryFolders } from "../files/temporary-folders.ts";
import { inBackground } from "../in-background.ts";
import { resolveEngineProxyEnv } from "../network/child-network-env.ts";
import { createAttention } from "../notifications/attention.ts";
import { UnreadMarks } from "../notifications/unread-marks.ts";
import { agentOperations } from "../page-api/agent-operations.ts";
import { chatOperations } from "../page-api/chat-operations.ts";
import type { ChatPlace, FindChat } from "../workbench/chat-place.ts";
import { ChatOwners } from "../page-api/chat-owners.ts";
import {
  conversationOperations,
  type ConversationOperationsOptions,
} from "../page-api/conversation-operations.ts";
import { extensionOperations } from "../page-api/extension-operations.ts";
import { fileOperations } from "../page-api/file-operations.ts";
import { goalOperations } from "../page-api/goal-operations.ts";
import { permissionOperations } from "../page-api/permission-operations.ts";
import { previewOperations } from "../page-api/preview-operations.ts";
import { projectOperations } from "../page-api/project-operations.ts";
import { queueOperations } from "../page-api/queue-operations.ts";
import { scheduleOperations } from "../page-api/schedule-operations.ts";
import { sourceOperations } from "../page-api/source-operations.ts";
import { capabilities } from "../preferences/capabilities.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { Agents } from "../workbench/agents/agents.ts";
import { inspectOwnEngine } from "../workbench/agents/own-engine.ts";
import { WorkspaceSearch } from "../workbench/chats/search/workspace-search.ts";
import { ClaudeCode } from "../workbench/claude/claude-code.ts";
import { engineHost } from "../workbench/engine/host.ts";
import { createDeviceRuntime, type DeviceRuntimeOptions } from "../workbench/device-runtime.ts";
import { makeProbeWorkbench } from "../workbench/codex/startup-probe.ts";
import { createWorkbench } from "../workbench/create-workbench.ts";
import { repositoryFolder } from "../workbench/projects/branches.ts";
import { ZundraGoogleAccount } from "../workbench/google/account/google-account.ts";
import type { WorkspaceGrant } from "../workbench/google/workspace-grant.ts";
import { CoreEngine } from "../workbench/provisioning/core-engine.ts";
import { RuntimeDependencies } from "../workbench/provisioning/runtime-dependencies.ts";
import {
  type ReplacedTool,
  ToolReplacements,
} from "../workbench/provisioning/tool-replacements.ts";
import { startupCheckWith } from "../workbench/provisioning/startup-check.ts";
import { gatewayFunctions } from "../workbench/tools/gateway-functions.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { AgentSurroundings, WorkbenchOptions } from "../workbench/workbench-options.ts";
import { wantWebPages } from "../windows/web-pages.ts";
import type { openAccounts } from "./accounts.ts";
import type { openBilling } from "./billing.ts";
import type { ComputerRoom } from "./computer.ts";
import type { Desktop } from "./desktop.ts";
import type { openBrowser } from "./browser.ts";
import type { openDrafts } from "./drafts.ts";
import type { EndsOfWork } from "./ends-of-work.ts";
import type { ProgramEnvironment } from "./environment.ts";
import { googleWorkspaceOptions } from "./google-workspace.ts";
import type { openNotices } from "./notices.ts";

export interface WorkbenchStart {
  shell: DesktopShell;
  home: string;
  environment: ProgramEnvironment;
  life: ProgramLife;
  accounts: Awaited<ReturnType<typeof openAccounts>>;
  preferences: PreferenceStore;
  desktop: Desktop;
  payment: ReturnType<typeof openBilling>;
  notices: ReturnType<typeof openNotices>;
  drafts: ReturnType<typeof openDrafts>;
  computer: Pick<ComputerRoom, "tool">;
  web: ReturnType<typeof openBrowser>;
  ends: EndsOfWork;
  /** A folder has a new worktree beside it. */
  worktreeMade: (folder: string, worktree: string) => void;
  mountedFolder: ConversationOperationsOptions["mountedFolder"];
  sharedFolders: () => readonly string[];
  /** The copy of a chat of the cloud that is worked on here; nothing for any other chat. */
  cloudCopy: (chatId: string) => Promise<ChatPlace | undefined>;
  /** Agents here may use the user's mail and calendar from now on. */
  googleConnected: (grant: WorkspaceGrant) => Promise<void>;
  onProblem: (error: unknown) => void;
}

/** Whoever stays with a chat this long may write in it. Until then the window has the computer to itself. */
const readingMs = 1_000;

/** The origins of the program's pages: the development server's, too, while it serves them. */
function shownFrom(
  { application }: DesktopShell,
  { rendererUrl }: ProgramEnvironment,
): readonly string[] {
  if (application.packaged || !rendererUrl) return [pageOrigin];
  return [pageOrigin, new URL(rendererUrl).origin];
}

/** Makes the workbench, and what brings it together with windows, accounts and whoever pays. */
export function openWorkbench(options: WorkbenchStart) {
  const { shell, home, environment, life, accounts, preferences, desktop, payment } = options;
  const { notices, drafts, ends, onProblem } = options;
  const { identity, account } = accounts;
  const { billing } = payment;
  const { windows, maker } = desktop;

  const engineEnv = () =>
    resolveEngineProxyEnv(process.env, () => shell.network.resolveProxy(settings.google.apiOrigin));
  const dependencies = new RuntimeDependencies({
    root: join(home, "runtime-dependencies"),
    networkEnv: engineEnv,
  });
  const replacements = new ToolReplacements();
  const ownEngine = engineHost({ dependencies, testEngine: environment.testAddresses.engine });
  const core = new CoreEngine({
    root: home,
    dependencies,
    startupCheck: startupCheckWith(makeProbeWorkbench),
  });
  const googleAccount = ownEngine.mayUseGoogleAccount
    ? new ZundraGoogleAccount({
        root: home,
        isSupported: true,
        resolve: () => ownEngine.resolve(),
        onAuthenticated: () => inBackground(desktop.requests.showMainWindow(true)),
      })
    : undefined;
  let agents!: Agents;
  const makeAgents = (surroundings: AgentSurroundings) =>
    new Agents(surroundings, {
      claude: new ClaudeCode(surroundings, {
        peerBoundary: (chatId, turnId) => workbench.peers.boundaryMail(chatId, turnId),
      }),
      extensions: surroundings.extensions,
      repositoryFolder,
    });
  const research = createResearch({
    isProxied: async (address) => {
      const rule = await shell.network.resolveProxy(address);
      return !rule.startsWith("DIRECT");
    },
  });
  const workbenchOptions: WorkbenchOptions = {
    root: home,
    sharedFolders: options.sharedFolders,
    mountedFolder: options.mountedFolder,
    paying: {
      getKey: () => billing.readKey(),
      getMediaKey: () => billing.readMediaKey(),
      refreshKey: () => billing.refreshKey(),
      getGeminiBaseUrl: () => billing.readGeminiBaseUrl() ?? environment.testAddresses.gemini,
      getApiBillingSource: () =>
        billing.isCustomKeyPrioritized() ? "google-api" : "zundra-credits",
      isSubscriptionPreferred: () => billing.isGoogleSubscriptionPrioritized(),
      getCapabilities: () => ({ ...capabilities(preferences.current), chartRendering: true }),
    },
    ownEngine,
    googleAccount,
    account: {
      authorize: () => identity.hasActiveSession,
      getPeerUid: account,
    },
    engines: {
      getCoreBinary: () => core.binary,
      core,
      dependencies,
      replacements,
      engineEnv,
      templatePath: join(gatewayDistPath, "../resources/codex-model-template.json"),
      testAddresses: environment.testAddresses,
    },
    googleWorkspace: googleWorkspaceOptions(
      identity,
      shell.application.resourcesFolder,
      environment.testAddresses.google,
      options.googleConnected,
    ),
    browser: options.web.tools,
    computer: options.computer.tool,
    toolGateway: gatewayFunctions(research),
    makeAgents: (surroundings) => (agents = makeAgents(surroundings)),
    pageOrigins: shownFrom(shell, environment),
    onProblem,
  };
  const workbench: Workbench = createWorkbench(workbenchOptions);
  const { store, chats, tidying } = workbench;
  tidying.add((before) => dependencies.removeOlder(before));
  tidying.add(removeTemporaryFolders);
  const findChat: FindChat = async (chatId) => {
    const copy = store.summary(chatId) ? undefined : await options.cloudCopy(chatId);
    return copy ?? { workbench, chatId };
  };
  const summaryOf = (chatId: string) => (store.summary(chatId) ? chats.summary(chatId) : undefined);

  const marks = new UnreadMarks({ chats: store, summaryOf, windows });
  desktop.maker.onActivated((window) => marks.seen(window));
  windows.onChatShown((open, chatId) => {
    const warm = () => {
      if (open.chatId === chatId && !life.quitting) void workbench.turns.warmChat(chatId);
    };
    setTimeout(warm, readingMs).unref();
  });
  drafts.drafts.onWriting(() => agents.wakeCodex());
  const { notifications } = notices;
  const attention = createAttention({
    windows,
    preferences: () => preferences.current,
    isQuitting: () => life.quitting,
    marks,
    notifications,
  });
  const owners = new ChatOwners(store);
  workbench.events.on("event", (event) => {
    if (event.type !== "chat-deleted") return;
    owners.forget(event.chatId);
    options.web.chatDeleted(event.chatId);
  });
  workbench.events.on(
    "event",
    forwardEvents({
      windows,
      hasActiveSession: () => identity.hasActiveSession,
      attention,
      notifications,
      summaryOf,
      sync: payment.sync,
    }),
  );

  ends.add({
    key: () => workbench.ending.stopInference(),
    account: () =>
      workbench.turns.isAnyBusy ? workbench.ending.stop() : workbench.previewServers.stopAll(),
    signOut: async () => {
      attention.clear();
      await workbench.ending.stop();
    },
  });
  identity.on("changed", ({ status }) => {
    if (status === "signed-in") workbench.ending.refreshCredentials();
  });
  try {
    workbench.extensions.curated.ensureCuratedExtensions();
  } catch (error) {
    // The skills of ours stay as they were.
    onProblem(error);
  }
  // Proving that the tool works takes seconds, which the first window must not wait for.
  const inspectAgents = () => inBackground(core.inspectInstalled());

  return {
    workbench,
    replacements,
    findChat,
    /** For a chat that belongs to the cloud. */
    createDeviceRuntime: (runtime: DeviceRuntimeOptions) =>
      createDeviceRuntime({ options: workbenchOptions, workbench, makeAgents }, runtime),
    agents: {
      core,
      inspectClaude: (wasUpdated?: boolean) => agents.inspectClaude(wasUpdated),
      restCodex: () => agents.restCodex(),
      restingCodex: () => agents.restingCodex,
      /** What has to be fetched before chats can do without the user's own copy of a tool. */
      missingBytes: (tool: ReplacedTool) => {
        const own = tool === "codex" ? dependencies.cachedCodex() : dependencies.cachedClaude();
        return own === undefined ? dependencies.downloadBytes(tool) : undefined;
      },
      status: () => agents.status(),
      publicAgents: agents.publicAgents,
      /** How our own engine stands; nothing where it has no build. */
      ownEngine: async () =>
        ownEngine.isSupported ? inspectOwnEngine(ownEngine, dependencies) : undefined,
      /** Tells when one of them was fetched, updated or lost. */
      onUpdated: (listener: () => void) =>
        void workbench.events.on("event", ({ type }) => {
          if (type === "agents-updated") listener();
        }),
    },
    /** Our own engine, for what works beside the chats. */
    engine: {
      host: ownEngine,
      paying: workbenchOptions.paying,
      prepare: (signal: AbortSignal) => agents.preparation.prepare("zundra", signal),
    },
    googleAccount,
    inspectAgents,
    titleOf: (chatId: string) => store.summary(chatId)?.title,
    /** Whether what a notice tells of is still there: an archived chat is put away, and an answered question is gone. */
    canShow({ chatId, requestId }: NotificationTarget): boolean {
      const chat = store.summary(chatId);
      if (!chat || chat.archived) return false;
      const isAsked = () => workbench.requests.pending(chatId).some(({ id }) => id === requestId);
      return requestId === undefined || isAsked();
    },
    restoreAttachments(chatId: string, attachments: readonly ChatAttachment[]) {
      if (!store.summary(chatId)) return undefined;
      return workbench.files.attachments.restoreDraftAttachments(chatId, attachments);
    },
    services: [
      { stop: () => core.stop(), resume: () => core.resume() },
      { stop: () => workbench.folders.stop() },
      {
        stop: () => workbench.ending.stop({ withProgram: true }),
        resume: () => workbench.ending.refreshCredentials(),
      },
    ],
    operations: [
      chatOperations({
        workbench,
        windows,
        owners,
        hasDraft: (chatId) => drafts.store.protectsChat(chatId),
        openWindow: (chatId) => maker.createWindow(chatId ? { chatId } : {}),
      }),
      queueOperations(workbench),
      projectOperations({
        projects: workbench.projects,
        folders: workbench.folders,
        owners,
        system: shell.system,
        worktreeMade: options.worktreeMade,
      }),
      previewOperations(workbench.previews, shell.system),
      goalOperations(workbench),
      scheduleOperations(workbench),
      sourceOperations(store),
      conversationOperations({
        workbench,
        windows,
        search: new WorkspaceSearch(store, workbench.projects),
        mountedFolder: options.mountedFolder,
        findChat,
      }),
      extensionOperations(workbench, shell),
      permissionOperations(workbench.permissionRules),
      fileOperations({
        shell,
        life,
        windows,
        files: workbench.files,
        findChat,
        web: research.web,
        drafts: drafts.drafts,
        pageShown: () => inBackground(wantWebPages(shell)),
      }),
      agentOperations({
        windows,
        agents,
        openAddress: (address) => shell.system.openAddress(address),
        onSignInEnded(listener) {
          workbench.events.on("event", (event) => {
            if (event.type !== "account-updated" || !event.loginResult) return;
            if (event.agent === "codex" || event.agent === "claude") listener(event.agent);
          });
          // Whoever comes next may sign in from any window.
          identity.on("changed", ({ status }) => {
            if (status !== "signed-out") return;
            listener("codex");
            listener("claude");
          });
        },
      }),
    ],
  };
}

import { join } from "node:path";
import { cloudServiceOf } from "../cloud/cloud-service.ts";
import { shellWords } from "../desktop/shell-words.ts";
import { inBackground, tellsEveryFailure } from "../in-background.ts";
import { type Fetch, shellManualFetch, systemFetch } from "../network/system-fetch.ts";
import { fetchWithTestBlobs } from "../network/test-blobs.ts";
import { sendToWindowWhenReady } from "../open-windows.ts";
import { absentChannels, type SystemCapabilities } from "../page-api/absent-channels.ts";
import { hasBrowserExtension } from "../page-api/browser-extension.ts";
import { PageGuard } from "../page-api/guard.ts";
import type { PageOperations } from "../page-api/handlers.ts";
import { registerPageApi } from "../page-api/register.ts";
import { PageUpdates } from "../page-api/page-updates.ts";
import { pageBridgeScript } from "../page-bridge/script.ts";
import { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { holdQuits } from "../shut-down/quitting.ts";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import { hasEngine, mayUseGoogleAccount } from "../workbench/engine/host.ts";
import { followAccount } from "./account-changes.ts";
import { openAgentUpdates } from "./agent-updates.ts";
import { openAccounts } from "./accounts.ts";
import { openBilling } from "./billing.ts";
import { openBridge } from "./bridge.ts";
import { openBrowser } from "./browser.ts";
import { openCloud } from "./cloud.ts";
import { openComputer } from "./computer.ts";
import { openDailyVignette } from "./daily-vignette.ts";
import { openDesktop } from "./desktop.ts";
import { openDrafts } from "./drafts.ts";
import { EndsOfWork } from "./ends-of-work.ts";
import { openGoogleAccount } from "./google-account.ts";
import { openNotices } from "./notices.ts";
import { openOutsideApps } from "./outside-apps.ts";
import { openPageBundles } from "./page-bundles.ts";
import type { ProgramStart } from "./prepare-start.ts";
import { Problems } from "./problems.ts";
import { openProgramUpdates } from "./program-updates.ts";
import { openSettings } from "./settings.ts";
import { openUsage } from "./usage.ts";
import { openWorkbench } from "./workbench.ts";

export interface ReadySequenceOptions extends ProgramStart {
  life: ProgramLife;
  /** Where all that is the user's is kept. */
  home: string;
}

/**
 * Makes every service in its order and joins them; the README of `main/` tells how. Gives what opens the
 * first window, for which the browser must be there.
 */
export async function runReadySequence(
  options: ReadySequenceOptions,
): Promise<() => Promise<void>> {
  const { shell, args, life, home, environment, builtFolder } = options;
  const { application } = shell;
  prepareShell(options);

  const problems = new Problems();
  const onProblem = problems.report;
  const preferences = new PreferenceStore(join(home, "preferences.json"), onProblem);
  preferences.load();
  const ends = new EndsOfWork();
  const outsideApps = openOutsideApps({
    home,
    life,
    preferences,
    geminiAddress: environment.testAddresses.gemini,
    gatewayPorts: environment.testAddresses.gatewayPorts,
    later: () => ({
      billing: payment.billing,
      identity,
      isBeingUpdated: (id) => agentUpdates.isUpdating(id),
      hasGoogleAccount: () => work.workbench.subscription?.isConnected ?? false,
      record: (use) => usage.record(use),
      onRecorded() {
        payment.sync.scheduleEntitlementSync(200, true);
        windows.broadcast("workbench:event", { type: "usage-updated" });
      },
    }),
  });
  // While the browser starts there is time to look at every byte of them.
  const bundles = await openPageBundles(options);
  const chosenPages = bundles?.choose().catch((error: unknown) => {
    console.error("The program shows its own pages:", error);
  });
  const desktop = openDesktop({
    shell,
    args,
    bundles,
    environment,
    home,
    life,
    preferences,
    restoreAll: outsideApps.restoreAll,
    hasActiveSession: () => identity.hasActiveSession,
    titleOf: (chatId) => work.titleOf(chatId),
    onProblem,
  });
  const { windows, requests } = desktop;
  const web = openBrowser({
    shell,
    home,
    life,
    windows,
    preferences,
    ends,
    account: () => accounts.account(),
    workbench: () => work.workbench,
    bridge: () => bridge.bridgeOf(accounts.account() ?? ""),
    onProblem,
  });
  const computer = await openComputer({
    shell,
    home,
    windows,
    preferences,
    testHelper: environment.testAddresses.desktop,
    share: (handover) => bridge.bridgeOf(account() ?? "")?.publishHandover("computer", handover),
  });

  /** In the order in which they end. */
  const services: RunningService[] = [];
  const quits = holdQuits({
    application,
    life,
    services,
    quitFailed: () => {
      desktop.tellRestoreFailed().catch((error: unknown) => {
        // Nobody could end a program without a window.
        application.failAtStart("Zundra had to end", String(error));
      });
    },
  });
  life.endFor = quits.endFor;

  const accounts = await openAccounts({
    shell,
    home,
    builtFolder,
    activate: () => inBackground(requests.showMainWindow(true)),
    life,
    preferences,
    ends,
    syncAccountEntitlements: () => payment.sync.syncAccountEntitlements(),
  });
  const { identity, account } = accounts;
  const keyChanged = () => {
    work.workbench.ending.refreshCredentials();
    windows.broadcast("workbench:event", { type: "key-updated" });
  };
  const payment = openBilling({ home, environment, life, identity, preferences, ends, keyChanged });
  windows.onFocused(() => {
    // Whoever comes back may have bought credits meanwhile.
    if (!payment.billing.hasCloudCreditsAvailable()) payment.sync.scheduleEntitlementSync(200);
  });
  const notices = openNotices({
    shell,
    life,
    account,
    preferences,
    desktop,
    isInLocalChat: (target) => work.canShow(target),
  });
  const drafts = openDrafts({
    home,
    life,
    account,
    desktop,
    restoreAttachments: (chatId, attachments) => work.restoreAttachments(chatId, attachments),
    isGiven: (chatId, attachment) =>
      bridge.bridgeOf(account() ?? "")?.grants.isThere(chatId, attachment) === true,
    onProblem,
  });
  const work = openWorkbench({
    shell,
    home,
    environment,
    life,
    accounts,
    preferences,
    desktop,
    payment,
    notices,
    drafts,
    computer,
    web,
    ends,
    worktreeMade: (folder, worktree) => bridge.worktreeMade(folder, worktree),
    sharedFolders: () =>
      bridge.bridgeOf(account() ?? "")?.mounts.records.map(({ root }) => root) ?? [],
    mountedFolder: (chatId) => bridge.bridgeOf(account() ?? "")?.mounts.folderOf(chatId),
    cloudCopy: (chatId) => bridge.copyOf(chatId),
    googleConnected: (grant) => cloud.googleConnected(grant),
    onProblem,
  });
  const google = openGoogleAccount({
    shell,
    home,
    life,
    windows,
    work,
    billing: payment.billing,
    ends,
    stopCloudTurns: () => bridge.stopSubscription(),
    verifyRuntime: () => settingsPages.verifyRuntime(),
  });
  const cloudService = cloudServiceOf(environment);
  const cloud = openCloud({
    shell,
    home,
    service: cloudService,
    accounts,
    desktop,
    workbench: work.workbench,
    findChat: work.findChat,
    bridgeOf: (uid) => bridge.bridgeOf(uid),
    bridgeFor: (uid) => bridge.bridgeFor(uid),
    forgetChat: (uid, chatId) => bridge.forgetChat(uid, chatId),
  });
  const bridge = openBridge({
    shell,
    home,
    service: cloudService,
    accounts,
    uploadIdentity: cloud.uploadIdentity,
    windows,
    forward: cloud.forward,
    work,
    computer,
    pages: web.cloud,
    offersPages: () =>
      shell.views !== undefined && preferences.current.browserPreferredTarget === "builtin",
    offersComputer: () => preferences.current.computerUseEnabled,
    ends,
    onProblem,
  });
  const { usage } = work.workbench;
  const usageRoom = openUsage({ usage, windows, preferences, identity, ends });
  const vignette = openDailyVignette({
    home,
    windows,
    preferences,
    origins: () => payment.cloud.remoteCloudCandidates(),
  });
  ends.add(outsideApps.workEnds);
  const recoveryWarning = await outsideApps.recover();

  desktop.applyLanguage();
  desktop.applyAppearance();
  payment.key.load();
  followAccount({ identity, windows, life, sync: payment.sync, ends, clearNotices: notices.clear });

  const guard = new PageGuard({
    windows,
    isQuitting: () => life.quitting,
    account,
    requireSignedIn: () => identity.requireSignedIn(),
  });
  const settingsPages = openSettings({
    shell,
    life,
    preferences,
    desktop,
    payment,
    notices,
    agents: work.agents,
    googleAccount: google.readState,
    preferencesChanged() {
      usageRoom.followPreferences();
      web.followPreferences();
      bridge.followPreferences();
      programUpdates.followPreferences();
    },
  });
  const agentUpdates = openAgentUpdates({
    shell,
    home,
    onProblem,
    life,
    windows,
    work,
    outsideApps,
    hasTerminals: google.hasTerminals,
    verifyRuntime: settingsPages.verifyRuntime,
  });
  const isAutomatic = () => preferences.current.automaticAppUpdateChecks;
  const pageUpdates = new PageUpdates({
    windows,
    maker: desktop.maker,
    bundles,
    isAutomatic,
    told: () => programUpdates.tell(),
    isBusy: () =>
      guard.pendingDesktopOperations > 0 ||
      bridge.isBusy() ||
      work.workbench.turns.isAnyBusy ||
      agentUpdates.isAnyRunning() ||
      settingsPages.isPreparing(),
  });
  const programUpdates = openProgramUpdates({
    shell,
    windows,
    isBusy: pageUpdates.isBusy,
    isAutomatic,
    quitTo: quits.quitTo,
  });
  services.push(
    { stop: pageUpdates.stop, resume: pageUpdates.start },
    programUpdates.service,
    // What is at work for the cloud reports its end there, for which it needs the account.
    ...cloud.services,
    ...bridge.services,
    ...web.services,
    accounts.service,
    ...google.services,
    ...payment.services,
    ...usageRoom.services,
    agentUpdates.service,
    ...work.services,
    ...outsideApps.services,
    // After a quit that failed, accounts still need it.
    { stop: accounts.closeProject },
  );
  const rooms = [
    desktop,
    accounts,
    payment,
    notices,
    drafts,
    work,
    google,
    bridge,
    outsideApps,
    usageRoom,
    vignette,
    cloud,
    web,
    computer,
    settingsPages,
    agentUpdates,
    programUpdates,
    { operations: [pageUpdates.operations] },
  ];
  registerPageApi(
    shell.calls,
    guard,
    rooms.flatMap<PageOperations>(({ operations }) => operations),
  );
  if (tellsEveryFailure) {
    work.workbench.turns.onEnded(({ chat, turn }) => {
      if (turn.error) console.error(`A turn of the chat ${chat.id} failed:`, turn.error);
    });
  }
  inBackground(identity.restore());

  return async function openFirstWindow() {
    await chosenPages;
    life.desktopReady = true;
    if (life.quitting) return;
    options.pageSupport.bridgeScript = pageBridge(options, {
      appControls: agentUpdates.hasAppControls,
      computerUse: computer.tool !== undefined,
    });
    const first = await requests.openMainWindow(() =>
      desktop.maker.createWindow({ drafts: { latest: true } }),
    );
    requests.servePendingLink(first);
    work.inspectAgents();
    pageUpdates.start();
    if (recoveryWarning) problems.warn(recoveryWarning);
    problems.tellBy((warning) =>
      sendToWindowWhenReady(windows.main ?? first, "lifecycle:error", warning),
    );
  };
}

/** What the shell needs before its first window, and what the whole process gets from it. */
function prepareShell({ shell, environment, pageSupport }: ProgramStart): void {
  const { application, network } = shell;
  pageSupport.words = shellWords;
  if (application.packaged && !environment.certification) application.registerScheme("zundra");
  const { blobs } = environment.testAddresses;
  const proxied: Fetch = (input, init) => network.fetch(input, init);
  const shellFetch = blobs ? fetchWithTestBlobs(proxied, blobs) : proxied;
  globalThis.fetch = systemFetch(fetch, shellFetch, (address, request) =>
    shellManualFetch(shellFetch, address, request),
  );
}

/** What pages find of the program. What the windows can do is known once the browser runs. */
function pageBridge(
  { shell, environment }: ProgramStart,
  helpers: Pick<SystemCapabilities, "appControls" | "computerUse">,
): string {
  const service = cloudServiceOf(environment);
  const has = {
    engine: hasEngine(environment.testAddresses.engine),
    googleAccount: mayUseGoogleAccount(environment.testAddresses.engine),
    cloud: service !== undefined,
    webPages: shell.views !== undefined,
    browserExtension:
      service !== undefined && hasBrowserExtension(shell.application.resourcesFolder),
    ...helpers,
    agentUpdates: process.platform !== "win32",
    programUpdates: shell.updater !== undefined,
  };
  return pageBridgeScript({
    cloudService: service,
    missing: absentChannels(has),
  });
}

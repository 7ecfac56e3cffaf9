import { join } from "node:path";
import { SessionLease } from "@zundra/gateway/session-lease";
import { createAdapters } from "@zundra/gateway/surfaces/adapters";
import { settings } from "@zundra/protocol/settings";
import { shellWords } from "../desktop/shell-words.ts";
import { inBackground } from "../in-background.ts";
import { type Fetch, shellManualFetch, systemFetch } from "../network/system-fetch.ts";
import { sendToWindowWhenReady } from "../open-windows.ts";
import { OutsideApps } from "../outside-apps/outside-apps.ts";
import { ReplayFile } from "../outside-apps/replay-file.ts";
import { pageBridgeScript } from "../page-bridge/script.ts";
import { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { holdQuits } from "../shut-down/quitting.ts";
import { type RunningService, shutdownServices } from "../shut-down/shutdown-services.ts";
import { followAccount } from "./account-changes.ts";
import { openAccounts } from "./accounts.ts";
import { openBilling } from "./billing.ts";
import { openDesktop } from "./desktop.ts";
import { openNotices } from "./notices.ts";
import { openPageApi } from "./page-api.ts";
import type { ProgramStart } from "./prepare-start.ts";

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
  const { application, network } = shell;

  const cloudService = Boolean(environment.cloudUrl ?? settings.cloud.apiOrigin);
  options.pageSupport.bridgeScript = pageBridgeScript({ cloudService });
  options.pageSupport.words = shellWords;
  if (application.packaged && !environment.certification) application.registerScheme("zundra");
  const shellFetch: Fetch = (input, init) => network.fetch(input, init);
  globalThis.fetch = systemFetch(fetch, shellFetch, (address, request) =>
    shellManualFetch(shellFetch, address, request),
  );

  const lease = new SessionLease(join(home, "session.json"));
  const outsideApps = new OutsideApps(createAdapters(), lease);
  const restoreAll = () => outsideApps.restoreAll();
  /** Ends what goes on for the account or with its key: so far outside apps alone work with them. */
  const endAccountWork = restoreAll;
  const replay = new ReplayFile(join(home, "replay.json"));
  const preferences = new PreferenceStore(join(home, "preferences.json"));
  preferences.load();
  // To come: the shield of the built-in browser.
  const desktop = openDesktop({ shell, args, environment, home, life, preferences, restoreAll });
  const { windows, requests } = desktop;

  /** In the order in which they end. */
  const services: RunningService[] = [];
  holdQuits({
    application,
    life,
    flush: desktop.saveWindowState,
    shutDown: () => shutdownServices(services),
    quitFailed: () => {
      desktop.tellRestoreFailed().catch((error: unknown) => {
        // Nobody could end a program without a window.
        application.failAtStart("Zundra had to end", String(error));
      });
    },
  });

  const accounts = await openAccounts({
    shell,
    home,
    builtFolder,
    activate: () => inBackground(requests.showMainWindow(true)),
    beforeAccountChange: () => life.serialize(endAccountWork),
  });
  const { identity } = accounts;
  const keyChanged = () => windows.broadcast("workbench:event", { type: "key-updated" });
  const payment = await openBilling({ home, environment, identity, preferences, keyChanged });
  windows.onFocused(() => {
    // Whoever comes back may have bought credits meanwhile.
    if (!payment.billing.hasCloudCreditsAvailable()) payment.sync.scheduleEntitlementSync(200);
  });
  // To come: the Codex engine, the Google account and the workbench; its search, terminals and usage.
  const notices = openNotices({ shell, life, identity, preferences, desktop });
  // To come: what hears the workbench; the agents' apps and updates; newer pages and versions.
  services.push(
    { stop: notices.clear },
    accounts.service,
    ...payment.services,
    { stop: restoreAll },
    { stop: () => replay.persistReplay() },
    // After a quit that failed, accounts still need it.
    { stop: accounts.closeProject },
  );
  const recoveryWarning = await messageOfFailure(lease.recoverIfStale());

  desktop.applyLanguage();
  desktop.applyAppearance();
  payment.key.load();
  replay.load();
  followAccount({
    identity,
    windows,
    life,
    sync: payment.sync,
    endAccountWork,
    clearNotices: notices.clear,
  });
  openPageApi({
    shell,
    home,
    life,
    identity,
    preferences,
    desktop,
    payment,
    notices,
    outsideApps,
    endAccountWork,
  });
  inBackground(identity.restore());

  return async function openFirstWindow() {
    life.desktopReady = true;
    if (life.quitting) return;
    const first = await requests.openMainWindow(() =>
      desktop.maker.createWindow({ drafts: { latest: true } }),
    );
    requests.servePendingLink(first);
    if (recoveryWarning) sendToWindowWhenReady(first, "lifecycle:error", recoveryWarning);
  };
}

async function messageOfFailure(work: Promise<unknown>): Promise<string | undefined> {
  try {
    await work;
    return undefined;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

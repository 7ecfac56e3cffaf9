import { join } from "node:path";
import { shellDataFolder } from "@zundra/gateway/home";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import type { OutsideApps } from "../outside-apps/outside-apps.ts";
import { agentOperations } from "../page-api/agent-operations.ts";
import { draftOperations } from "../page-api/draft-operations.ts";
import { PageGuard } from "../page-api/guard.ts";
import { identityOperations } from "../page-api/identity-operations.ts";
import { keyOperations } from "../page-api/key-operations.ts";
import { notificationOperations } from "../page-api/notification-operations.ts";
import { PrimaryRuntime } from "../page-api/primary-runtime.ts";
import { notAvailableYet, registerPageApi } from "../page-api/register.ts";
import { runtimeOperations } from "../page-api/runtime-operations.ts";
import { settingsOperations } from "../page-api/settings-operations.ts";
import { updateOperations } from "../page-api/update-operations.ts";
import { WindowDrafts } from "../page-api/window-drafts.ts";
import { windowOperations } from "../page-api/window-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import { CanvasOperations } from "../windows/canvas-operations.ts";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import { DraftStore } from "../workbench/chats/draft-store.ts";
import type { openBilling } from "./billing.ts";
import { type Desktop, openStore } from "./desktop.ts";
import { accountOf, type openNotices } from "./notices.ts";

export interface PageApiOptions {
  shell: DesktopShell;
  home: string;
  life: ProgramLife;
  identity: DesktopIdentity;
  preferences: PreferenceStore;
  desktop: Desktop;
  payment: Awaited<ReturnType<typeof openBilling>>;
  notices: ReturnType<typeof openNotices>;
  outsideApps: OutsideApps;
  /** Ends what goes on for the account or with its key. */
  endAccountWork: () => Promise<void>;
}

/** Lets pages ask. What no service answers yet is refused with one sentence. */
export function openPageApi(options: PageApiOptions): void {
  const { shell, home, life, identity, desktop, payment, notices, outsideApps, endAccountWork } =
    options;
  const { application, calls, system } = shell;
  const { windows, maker } = desktop;
  const { notifications, targets } = notices;
  const preferences = () => options.preferences.current;
  const account = () => accountOf(identity);
  const syncAccountEntitlements = () => payment.sync.syncAccountEntitlements();

  const guard = new PageGuard({
    windows,
    isQuitting: () => life.quitting,
    requireSignedIn: () => identity.requireSignedIn(),
  });
  // Until there is a workbench, nobody can look at the engine, or prepare an agent.
  const inspectZundraRuntime = notAvailableYet;
  const prepareAgent = notAvailableYet;
  const primaryRuntime = new PrimaryRuntime(inspectZundraRuntime, (status) =>
    windows.broadcast("runtime:changed", status),
  );
  const drafts = new WindowDrafts({
    store: openStore("saved drafts", () => new DraftStore(home)),
    account,
    windows,
    createWindow: (request) => maker.createWindow(request),
  });

  registerPageApi(calls, guard, {
    ...windowOperations({
      shell,
      canvas: new CanvasOperations(() => shell.windows.workAreas()),
      cardFolder: join(shellDataFolder, "contact-cards"),
      hasActiveSession: () => identity.hasActiveSession,
      pageReady: desktop.pageReady,
    }),
    ...identityOperations({
      identity,
      preferences,
      appVersion: application.version,
      syncAccountEntitlements,
      signOut: () =>
        life.serialize(async () => {
          const state = await identity.signOut();
          await endAccountWork();
          return state;
        }),
    }),
    ...runtimeOperations(primaryRuntime),
    ...settingsOperations({
      application,
      windows,
      life,
      preferences: options.preferences,
      billing: payment.billing,
      syncAccountEntitlements,
      primaryRuntime,
      notifications,
      applyLanguage: desktop.applyLanguage,
      applyAppearance: desktop.applyAppearance,
    }),
    ...keyOperations({
      key: payment.key,
      account,
      life,
      stopKeyUsers: endAccountWork,
    }),
    ...notificationOperations({ notifications, targets, preferences, system }),
    ...draftOperations(drafts),
    ...updateOperations(windows, guard),
    ...agentOperations(windows, prepareAgent),
    async "surface:restore"(_page, id) {
      await life.serialize(() => outsideApps.restoreSurface(id));
      return true as const;
    },
  });
  inBackground(primaryRuntime.verifyPrimaryRuntime());
}

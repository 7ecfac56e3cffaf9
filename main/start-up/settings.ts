import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import type { PageGuard } from "../page-api/guard.ts";
import { PrimaryRuntime } from "../page-api/primary-runtime.ts";
import { runtimeOperations } from "../page-api/runtime-operations.ts";
import { settingsOperations } from "../page-api/settings-operations.ts";
import { updateOperations } from "../page-api/update-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import type { openBilling } from "./billing.ts";
import type { Desktop } from "./desktop.ts";
import type { openNotices } from "./notices.ts";

export interface SettingsStart {
  shell: Pick<DesktopShell, "application">;
  life: ProgramLife;
  guard: PageGuard;
  preferences: PreferenceStore;
  desktop: Desktop;
  payment: ReturnType<typeof openBilling>;
  notices: ReturnType<typeof openNotices>;
}

/** Until there is a workbench, nobody can look at the engine. */
const inspect = () => Promise.reject(new Error("There is no engine."));

/** Makes what the settings tell of the program, and what they change: preferences, engine, updates. */
export function openSettings(options: SettingsStart) {
  const { shell, life, guard, preferences, desktop, payment, notices } = options;
  const { windows, applyLanguage, applyAppearance } = desktop;
  const primaryRuntime = new PrimaryRuntime(inspect, (status) =>
    windows.broadcast("runtime:changed", status),
  );
  inBackground(primaryRuntime.verifyPrimaryRuntime());
  return {
    operations: [
      settingsOperations({
        application: shell.application,
        windows,
        life,
        preferences,
        billing: payment.billing,
        syncAccountEntitlements: () => payment.sync.syncAccountEntitlements(),
        primaryRuntime,
        notifications: notices.notifications,
        applyLanguage,
        applyAppearance,
      }),
      runtimeOperations(primaryRuntime),
      updateOperations(windows, guard),
    ],
  };
}

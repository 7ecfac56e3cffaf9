import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { identityOperations } from "../page-api/identity-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import { getLanguage } from "../texts.ts";
import {
  DesktopIdentity,
  type DesktopIdentityOptions,
} from "../workbench/accounts/desktop-identity.ts";
import { openIdentityProject } from "../workbench/accounts/identity-project.ts";
import type { EndsOfWork } from "./ends-of-work.ts";

export interface AccountsOptions extends Pick<DesktopIdentityOptions, "activate"> {
  shell: Pick<DesktopShell, "application" | "system">;
  home: string;
  builtFolder: string;
  life: ProgramLife;
  preferences: PreferenceStore;
  ends: Pick<EndsOfWork, "endAccountWork" | "endAllWork">;
  syncAccountEntitlements: () => Promise<void>;
}

/** Makes the program's identity, and whatever answers for it on this computer. */
export async function openAccounts(options: AccountsOptions) {
  const { shell, home, builtFolder, activate, life, preferences, ends } = options;
  const pageFolder = join(builtFolder, "auth-dist");
  const { resourcesFolder, version } = shell.application;
  const project = await openIdentityProject({ settings, home, resourcesFolder, pageFolder });
  const identity = new DesktopIdentity({
    settings: project.settings,
    configPath: project.configPath,
    home,
    browserDirectory: pageFolder,
    fetchImpl: (input, init) => fetch(input, init),
    openExternal: (address) => shell.system.openAddress(address),
    language: getLanguage,
    activate,
    beforeAccountChange: () => life.serialize(ends.endAccountWork),
  });
  const service: RunningService = {
    stop: () => identity.stop(),
    resume: () => identity.restore(),
  };
  const signOut = async () => {
    const state = await identity.signOut();
    await ends.endAllWork();
    return state;
  };
  return {
    identity,
    service,
    closeProject: project.close,
    /** The user id of the account that is signed in. */
    account: () => (identity.hasActiveSession ? identity.getState().user?.uid : undefined),
    operations: [
      identityOperations({
        identity,
        preferences: () => preferences.current,
        appVersion: version,
        syncAccountEntitlements: options.syncAccountEntitlements,
        signOut: () => life.serialize(signOut),
      }),
    ],
  };
}

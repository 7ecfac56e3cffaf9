import { join } from "node:path";
import { settings } from "@zundra/protocol/settings";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import { getLanguage } from "../texts.ts";
import {
  DesktopIdentity,
  type DesktopIdentityOptions,
} from "../workbench/accounts/desktop-identity.ts";
import { openIdentityProject } from "../workbench/accounts/identity-project.ts";

export interface AccountsOptions extends Pick<
  DesktopIdentityOptions,
  "activate" | "beforeAccountChange"
> {
  shell: Pick<DesktopShell, "application" | "system">;
  home: string;
  builtFolder: string;
}

/** Makes the program's identity, and whatever answers for it on this computer. */
export async function openAccounts(options: AccountsOptions) {
  const { shell, home, builtFolder, activate, beforeAccountChange } = options;
  const pageFolder = join(builtFolder, "auth-dist");
  const { resourcesFolder } = shell.application;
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
    beforeAccountChange,
  });
  const service: RunningService = {
    stop: () => identity.stop(),
    resume: () => identity.restore(),
  };
  return { identity, service, closeProject: project.close };
}

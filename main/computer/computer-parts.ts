import { homedir } from "node:os";
import { join } from "node:path";
import { programFolder } from "@zundra/system/program-folder";
import { resolveMacHelper } from "../platform/mac-helper.ts";
import { desktopForBridge } from "./bridge-requests.ts";
import { ComputerApps } from "./computer-apps.ts";
import { computerTools } from "./computer-tools.ts";
import { ComputerUse, type ComputerUseOptions } from "./computer-use.ts";
import type { DesktopControl } from "./desktop-control.ts";
import { DesktopPermissions } from "./desktop-permissions.ts";
import { macControl } from "./mac-control.ts";
import { windowsControl } from "./windows-control.ts";

export interface ComputerPartsOptions extends Pick<
  ComputerUseOptions,
  "isEnabled" | "blockedApps" | "onHandover"
> {
  platform: DesktopControl["platform"];
  resourcesFolder: string;
  packaged: boolean;
  /** Where the program's own runtimes are kept. */
  runtimeFolder: string;
  openAddress: (address: string) => Promise<void>;
  /** In the place of the system's own, for a program under test. */
  testHelper?: string | undefined;
}

/** Makes all that reaches into other applications, and what the settings ask about it. */
export function makeComputerParts(options: ComputerPartsOptions) {
  const desktop = control(options);
  const permissions = new DesktopPermissions({ ...options, desktop });
  const use = new ComputerUse({ ...options, desktop, permissions });
  const apps = new ComputerApps({
    desktop,
    listWindows: (includeMinimized) => use.listWindows(includeMinimized),
    folders: folders[options.platform](process.env),
  });
  return {
    platform: options.platform,
    use,
    permissions,
    apps,
    tools: computerTools,
    forBridge: (changed: () => void) => desktopForBridge(use, changed),
  };
}

export type ComputerParts = ReturnType<typeof makeComputerParts>;

function control(options: ComputerPartsOptions): DesktopControl {
  const { platform, resourcesFolder, packaged, runtimeFolder, testHelper } = options;
  if (testHelper) return macControl(() => testHelper);
  const folder = join(resourcesFolder, "computer-use");
  if (platform === "win32") {
    return windowsControl({ sourceFile: join(folder, "computer-control.cs"), runtimeFolder });
  }
  const developmentCache = join(programFolder, "dist", "zundra-computer-control");
  return macControl(() =>
    resolveMacHelper({
      name: "computer-control",
      folder,
      buildPrefix: "ax-v1-",
      developmentCache: packaged ? undefined : developmentCache,
    }),
  );
}

/** Where applications lie. */
const folders = {
  darwin: () => [
    "/Applications",
    join(homedir(), "Applications"),
    "/System/Applications",
    "/System/Applications/Utilities",
  ],
  win32: ({ ProgramData, APPDATA }: NodeJS.ProcessEnv) =>
    [ProgramData, APPDATA].flatMap((folder) =>
      folder ? [join(folder, "Microsoft", "Windows", "Start Menu", "Programs")] : [],
    ),
};

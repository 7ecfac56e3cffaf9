import { DEFAULT_COMPUTER_BLOCKED_APPS } from "@zundra/protocol/computer-tools";
import type { ComputerStatus } from "@zundra/protocol/records/computer";
import type { ComputerUseOptions } from "./computer-use.ts";
import { readGrants } from "./helper-answers.ts";

export type Permission = "accessibility" | "screenRecording";

interface DesktopPermissionsOptions extends Pick<
  ComputerUseOptions,
  "desktop" | "isEnabled" | "blockedApps"
> {
  openAddress: (address: string) => Promise<void>;
}

const panes: Readonly<Record<Permission, string>> = {
  accessibility: "x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility",
  screenRecording: "x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture",
};

/** What the system and the user let the program do with other applications. Only macOS asks for itself. */
export class DesktopPermissions {
  readonly #options: DesktopPermissionsOptions;

  constructor(options: DesktopPermissionsOptions) {
    this.#options = options;
  }

  async status(): Promise<ComputerStatus> {
    const { desktop, isEnabled, blockedApps } = this.#options;
    const common = {
      supported: true,
      platform: desktop.platform,
      enabled: isEnabled(),
      blockedApps: [...(blockedApps() ?? DEFAULT_COMPUTER_BLOCKED_APPS)],
      defaultBlockedApps: [...DEFAULT_COMPUTER_BLOCKED_APPS],
    };
    if (desktop.platform === "win32") {
      const grant = "not-applicable";
      return { ...common, helperReady: true, accessibility: grant, screenRecording: grant };
    }
    const grants = desktop.isReady()
      ? await desktop
          .ask(["status"])
          .then(readGrants)
          .catch(() => undefined)
      : undefined;
    return {
      ...common,
      helperReady: grants !== undefined,
      accessibility: grantOf(grants?.accessibility),
      screenRecording: grantOf(grants?.screenRecording),
    };
  }

  /** Has the system ask the user, and leads to its settings where that wasn't enough. */
  async request(kind: Permission): Promise<ComputerStatus> {
    const { desktop } = this.#options;
    if (desktop.platform !== "darwin") return this.status();
    const question = kind === "accessibility" ? "prompt-accessibility" : "prompt-screen";
    await desktop.ask([question]).catch(() => undefined);
    const status = await this.status();
    if (status[kind] !== "granted") await this.openSettings(kind).catch(() => undefined);
    return status;
  }

  /** False where the system has no such settings. */
  async openSettings(kind: Permission): Promise<boolean> {
    if (this.#options.desktop.platform !== "darwin") return false;
    await this.#options.openAddress(panes[kind]);
    return true;
  }
}

const grantOf = (given: unknown) => (given === true ? "granted" : "denied");

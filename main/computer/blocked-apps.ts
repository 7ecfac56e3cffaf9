import { DEFAULT_COMPUTER_BLOCKED_APPS } from "@zundra/protocol/computer-tools";

/** What a window tells of the application that owns it. */
export interface AppIdentity {
  appName: string;
  /** On Windows the name of its program file. */
  bundleId: string;
  title: string;
}

/** The system asks for passwords in them, and the program's own windows hold everybody's yes. */
const alwaysBlockedBundles = [
  "com.apple.securityagent",
  "com.apple.coreservices.uiagent",
  "com.apple.usernotificationcenter",
  "credentialuibroker",
  "consent.exe",
  "consent",
  "lsass",
  "winlogon",
  "logonui",
  "sechealthui",
];
const ownName = "zundra";

interface KnownApp {
  /** What the user may call it. */
  names: readonly string[];
  bundles: readonly string[];
  appNames: readonly string[];
}

const knownApps: readonly KnownApp[] = [
  {
    names: ["1password"],
    bundles: ["com.1password.", "com.agilebits.", "1password.exe"],
    appNames: ["1password"],
  },
  {
    names: ["apple passwords", "passwords", "keychain", "keychain access"],
    bundles: ["com.apple.passwords", "com.apple.keychainaccess"],
    appNames: ["passwords", "keychain access"],
  },
  {
    names: ["bitwarden"],
    bundles: ["com.bitwarden.", "bitwarden.exe"],
    appNames: ["bitwarden"],
  },
  {
    names: ["proton pass", "protonpass"],
    bundles: ["me.proton.pass", "protonpass.exe"],
    appNames: ["proton pass"],
  },
  { names: ["lastpass"], bundles: ["com.lastpass.", "lastpass.exe"], appNames: ["lastpass"] },
  { names: ["dashlane"], bundles: ["com.dashlane.", "dashlane.exe"], appNames: ["dashlane"] },
  {
    names: ["keepassxc", "keepass"],
    bundles: ["org.keepassxc.", "keepassxc.exe", "keepass.exe"],
    appNames: ["keepassxc", "keepass"],
  },
];

const settingsBundles = ["com.apple.systempreferences", "systemsettings.exe", "control.exe"];
const settingsNames = [
  "system settings",
  "system preferences",
  "settings",
  "control panel",
  "windows security",
  "系统设置",
];
/** Pages of the system's settings that hold secrets. */
const secretPage =
  /\b(?:passwords?|touch id|windows hello|credential manager|bitlocker|wallet|apple pay|keychain)\b|密码|触控\s*ID|凭据管理器|钱包|钥匙串/i;

const folded = (text: string) => text.trim().toLowerCase();

/** Whether agents may neither see nor use the window. `blockedApps` are those that the user has named. */
export function isBlockedComputerApp(
  app: AppIdentity,
  blockedApps: readonly string[] = DEFAULT_COMPUTER_BLOCKED_APPS,
): boolean {
  const name = folded(app.appName);
  const bundle = folded(app.bundleId);
  if (!name && !bundle) return true;
  const begins = (starts: readonly string[]) => starts.some((start) => bundle.startsWith(start));
  const holds = (names: readonly string[]) => names.some((part) => name.includes(part));
  if (name === ownName || begins(alwaysBlockedBundles)) return true;
  const isSettings = settingsBundles.includes(bundle) || settingsNames.includes(name);
  if (isSettings && secretPage.test(app.title)) return true;
  return blockedApps
    .map(folded)
    .filter(Boolean)
    .some((entry) => {
      const known = knownApps.filter(({ names }) => names.includes(entry));
      return (
        name.includes(entry) ||
        known.some(({ bundles, appNames }) => begins(bundles) || holds(appNames))
      );
    });
}

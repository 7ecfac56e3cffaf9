import type { AgentUpdateInfo, AgentUpdatePlan } from "@zundra/protocol/records/updates";
import type { Installation } from "./installation.ts";
import type { InstallerCommand } from "./installer.ts";
import { targetOf } from "./targets.ts";
import { compareVersions } from "@zundra/protocol/versions";

export interface UpdateStep extends InstallerCommand {
  /** Shown while it runs. */
  phase: string;
}

const installing = "Installing the update";

/** What updates an installation, always by whoever has installed it. None where only its publisher can. */
export function updateSteps(installation: Installation, latest: string | null): UpdateStep[] {
  const { id, path, version, origin } = installation;
  if (path === null) return [];
  if (origin.source === "homebrew") {
    const { manager: executable, brewKind, brewName } = origin;
    const kind = brewKind === "cask" ? ["--cask"] : [];
    return [
      { executable, args: ["update", "--quiet"], phase: "Refreshing official releases" },
      { executable, args: ["upgrade", ...kind, brewName], phase: installing },
    ];
  }
  if (origin.source === "npm") {
    const isOlder = latest !== null && version !== null && compareVersions(latest, version) < 0;
    return latest === null || isOlder ? [] : [npmInstall(origin, latest)];
  }
  const updatesItself = id === "claude-code-cli" || id === "antigravity-cli";
  if (origin.source !== "native" || !updatesItself) return [];
  return [{ executable: path, args: ["update"], phase: installing }];
}

export const npmInstall = (
  { manager, prefix, packageName }: { manager: string; prefix: string; packageName: string },
  version: string,
): UpdateStep => ({
  executable: manager,
  args: ["install", "--global", "--prefix", prefix, `${packageName}@${version}`],
  phase: installing,
});

const sourceLabels = {
  homebrew: "Homebrew",
  npm: "npm",
  native: "Official installer",
  desktop: "Official desktop app",
  bundled: "Included with Zundra",
  unknown: "Installation source not verified",
};
const actionLabels = {
  update: "Update",
  "official-page": "Open official updates",
  "app-release": "Updated with Zundra",
};

export interface UpdateFacts {
  installation: Installation;
  latest: string | null;
  /** Why it can't be updated now. */
  busy: string | null;
  checkedAt: string;
}

/** What pages are told of a target. */
export function updateRow({ installation, latest, busy, checkedAt }: UpdateFacts): AgentUpdateInfo {
  const { id, path, version, origin, problem } = installation;
  const { name, officialUrl } = targetOf(id);
  const isBundled = origin.source === "bundled";
  const canInstall = updateSteps(installation, latest).length > 0;
  const action = isBundled ? "app-release" : canInstall ? "update" : "official-page";
  const installed = isInstalled(installation);
  return {
    id,
    name,
    installed: problem === undefined ? installed : null,
    version,
    latest,
    installSource: origin.source,
    sourceLabel: labelOf(installation),
    updateAvailable: isLocalCore(installation)
      ? false
      : latest !== null && version !== null
        ? compareVersions(latest, version) > 0
        : null,
    action,
    actionLabel: actionLabels[action],
    canUpdate: !isBundled && (path === null || !canInstall || busy === null),
    message: busy ?? problem ?? messageFor(installation, installed, canInstall),
    officialUrl,
    checkedAt,
  };
}

function isInstalled({ path, origin }: Installation): boolean {
  if (origin.source !== "bundled") return path !== null;
  return origin.installed ?? true;
}

function labelOf({ id, origin }: Installation): string {
  if (origin.source === "bundled" && origin.detail !== undefined) return origin.detail;
  return id === "bundled-antigravity" ? "Optional private setup" : sourceLabels[origin.source];
}

/** The user's own Codex serves our chats. */
const isLocalCore = ({ id, origin }: Installation) =>
  id === "bundled-codex" &&
  origin.source === "bundled" &&
  origin.detail === "Verified local executable";

function messageFor(installation: Installation, installed: boolean, canInstall: boolean): string {
  if (isLocalCore(installation)) {
    return "This qualified local version is supported. Updating the native CLI requires an explicit update plan; Zundra does not upgrade it automatically.";
  }
  if (installation.id === "bundled-antigravity" && !installed) {
    return "Use Set up to download the verified Zundra engine into Zundra's private cache.";
  }
  if (installation.origin.source === "bundled") {
    return "This verified component is updated with Zundra. Existing chats keep their current engine and data.";
  }
  if (!installed) return "Install this agent from its official source to use it here.";
  return canInstall
    ? "Update through the same verified installation source. Your saved settings are kept."
    : "Use the publisher's official updater or installer. Zundra will not replace a running desktop app.";
}

/** What the user agrees to, step by step. */
export function planTexts({
  action,
  sourceLabel,
}: AgentUpdateInfo): Pick<AgentUpdatePlan, "steps" | "notices"> {
  if (action === "update") {
    return {
      steps: [
        "Check that active tasks have finished",
        "Pause this agent's managed Gemini connection",
        `Update through ${sourceLabel}`,
        "Check the installed version and compatibility",
      ],
      notices: [
        "Gemini support for a new version is checked separately. An unverified version stays native and is not silently injected.",
      ],
    };
  }
  if (action === "app-release") {
    return {
      steps: [
        "Install a verified Zundra release",
        "Keep the previous engine data until a tested migration is available",
      ],
      notices: ["Individual bundled engines are not replaced while chats are using their data."],
    };
  }
  return {
    steps: [
      "Open the publisher's official update instructions",
      "Complete the update with the publisher's installer",
      "Check the new version in Zundra",
    ],
    notices: [],
  };
}

import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { AppUpdateStatus } from "@zundra/protocol/records/updates";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { HandlersOf } from "../page-api/handlers.ts";
import type { Quits } from "../shut-down/quitting.ts";
import { signingTeam } from "../workbench/updates/program/mac-signature.ts";
import { ProgramUpdater } from "../workbench/updates/program/program-updater.ts";
import {
  type ReleaseChannel,
  releaseChannel,
} from "../workbench/updates/program/release-channel.ts";
import { windowsSigner } from "../workbench/updates/program/windows-signature.ts";
import { WindowsUpdater } from "../workbench/updates/program/windows-updater.ts";

export interface ProgramUpdatesStart {
  shell: Pick<DesktopShell, "application" | "updater">;
  windows: Pick<OpenWindows, "broadcast">;
  /** Something is at work that a restart would disturb. */
  isBusy: () => boolean;
  isAutomatic: () => boolean;
  quitTo: Quits["quitTo"];
  /** Who has signed the running program. Tests have no system that could tell. */
  signers?: { team: typeof signingTeam; certificate: typeof windowsSigner };
}

const unavailable: AppUpdateStatus = { phase: "unavailable", blocked: false };

/** Makes what replaces the program by newer versions, where the system has the means. */
export function openProgramUpdates(options: ProgramUpdatesStart) {
  const { shell, windows, isAutomatic } = options;
  let updater: ProgramUpdater | undefined;
  let wasAutomatic = false;
  const tell = () => {
    if (updater) windows.broadcast("app-updates:changed", updater.status());
  };
  const follow = () => {
    wasAutomatic = isAutomatic();
    updater?.setAutomatic(wasAutomatic);
  };
  const start = async () => {
    updater = await makeUpdater(options, tell);
    tell();
    follow();
  };
  // Signatures take their time, and no window waits for them.
  if (shell.updater) inBackground(start());

  const operations: HandlersOf<"appUpdates"> = {
    "app-updates:status": () => updater?.status() ?? unavailable,
    "app-updates:check": () => updater?.check() ?? unavailable,
    "app-updates:install": () => updater?.install(),
  };
  return {
    operations: [operations],
    /** What holds updates up has begun or ended. */
    tell,
    followPreferences() {
      if (isAutomatic() !== wasAutomatic) follow();
    },
    service: { stop: () => updater?.setAutomatic(false), resume: follow },
  };
}

async function makeUpdater(
  { shell, isBusy, quitTo, signers }: ProgramUpdatesStart,
  changed: () => void,
): Promise<ProgramUpdater> {
  const { application, updater: system = { feed: undefined } } = shell;
  const { team, certificate } = signers ?? { team: signingTeam, certificate: windowsSigner };
  const { packaged, resourcesFolder } = application;
  const channel = readChannel(resourcesFolder);
  const common = { channel, packaged, isBusy, quitTo, changed };
  if ("feed" in system) {
    // The resources lie two levels deep in the application.
    const isAsked = packaged && channel.teamId !== null;
    const signedTeam = isAsked ? await team(join(resourcesFolder, "../..")) : null;
    const options = {
      ...common,
      platform: "darwin",
      signedTeam,
      windowsFingerprint: null,
    } as const;
    return new ProgramUpdater(system.feed, options);
  }
  const trust = channel.windows;
  const windowsFingerprint = packaged && trust ? await certificate(process.execPath) : null;
  const backend = trust && new WindowsUpdater(system.installer, trust);
  const options = { ...common, platform: "win32", signedTeam: null, windowsFingerprint } as const;
  return new ProgramUpdater(backend, options);
}

/** Where nothing valid says otherwise, there are no newer versions. */
function readChannel(resourcesFolder: string): ReleaseChannel {
  try {
    const file = join(resourcesFolder, "release-channel.json");
    return releaseChannel(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    console.error("Newer versions of the program can't come:", error);
    return { version: 1, feedURL: null, teamId: null };
  }
}

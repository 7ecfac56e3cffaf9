import type { AgentStatus, RuntimeSetup } from "@zundra/protocol/records/agents";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { inBackground } from "../in-background.ts";
import { PrimaryRuntime } from "../page-api/primary-runtime.ts";
import { runtimeOperations } from "../page-api/runtime-operations.ts";
import {
  settingsOperations,
  type SettingsOperationsOptions,
} from "../page-api/settings-operations.ts";
import type { PreferenceStore } from "../preferences/preference-store.ts";
import type { ProgramLife } from "../program-life.ts";
import type { CoreEngine } from "../workbench/provisioning/core-engine.ts";
import type { OwnEngineStatus } from "../workbench/agents/own-engine.ts";
import type { openBilling } from "./billing.ts";
import type { Desktop } from "./desktop.ts";
import type { openNotices } from "./notices.ts";

export interface SettingsStart {
  shell: Pick<DesktopShell, "application">;
  life: ProgramLife;
  preferences: PreferenceStore;
  desktop: Desktop;
  payment: ReturnType<typeof openBilling>;
  notices: ReturnType<typeof openNotices>;
  agents: {
    core: CoreEngine;
    status: () => Promise<AgentStatus[]>;
    /** Nothing where this system has no build of it. */
    ownEngine: () => Promise<OwnEngineStatus | undefined>;
    onUpdated: (listener: () => void) => void;
  };
  googleAccount: SettingsOperationsOptions["googleAccount"];
  /** Told after the user has changed any. */
  preferencesChanged: () => void;
}

/** Makes what the settings tell of the program, and what they change: preferences, engine, updates. */
export function openSettings(options: SettingsStart) {
  const { shell, life, preferences, desktop, payment, notices, agents } = options;
  const { windows, applyLanguage, applyAppearance } = desktop;
  const primaryRuntime = new PrimaryRuntime(
    async () => ownSetup(await agents.ownEngine()) ?? coreSetup(agents.core),
    (status) => windows.broadcast("runtime:changed", status),
  );
  inBackground(primaryRuntime.verifyPrimaryRuntime());
  // It may have been made ready since.
  agents.core.on("changed", ({ phase }) => {
    if (phase !== "ready" || primaryRuntime.status.phase !== "failed") return;
    inBackground(primaryRuntime.verifyPrimaryRuntime());
  });
  agents.onUpdated(() => {
    const { phase, engine } = primaryRuntime.status;
    if (phase === "failed" && engine === "zundra-acp") {
      inBackground(primaryRuntime.verifyPrimaryRuntime());
    }
  });
  return {
    verifyRuntime: () => primaryRuntime.verifyPrimaryRuntime(),
    /** The agent that chats run on is being fetched or installed. */
    isPreparing: () =>
      [primaryRuntime.status.phase, agents.core.snapshot.phase].some(
        (phase) => phase === "preparing" || phase === "downloading",
      ),
    operations: [
      settingsOperations({
        application: shell.application,
        windows,
        life,
        preferences,
        billing: payment.billing,
        geminiModels: payment.geminiModels,
        syncAccountEntitlements: () => payment.sync.syncAccountEntitlements(),
        primaryRuntime,
        notifications: notices.notifications,
        agents: agents.status,
        codexVersion: () => agents.core.snapshot.version,
        googleAccount: options.googleAccount,
        applyLanguage,
        applyAppearance,
        preferencesChanged: options.preferencesChanged,
      }),
      runtimeOperations(primaryRuntime),
    ],
  };
}

/** Where our own engine has no build, the Codex tool does its work, and what is true of that is told. */
async function coreSetup(core: CoreEngine): Promise<RuntimeSetup> {
  await core.inspectInstalled();
  const { phase, version, installedSource, error } = core.snapshot;
  const engine = "zundra-cli";
  if (phase !== "ready") return { phase: "failed", engine, ...(error && { error }) };
  return {
    phase: "ready",
    engine,
    ...(version && { version }),
    ...(installedSource && { source: installedSource }),
  };
}

function ownSetup(status: OwnEngineStatus | undefined): RuntimeSetup | undefined {
  if (!status) return undefined;
  const { ready, version, installedSource: source, detail } = status;
  const engine = "zundra-acp";
  if (!ready) return { phase: "failed", engine, error: detail };
  return { phase: "ready", engine, ...(version && { version }), ...(source && { source }) };
}

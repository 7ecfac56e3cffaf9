import { join } from "node:path";
import { EngineRuntime } from "../engine/engine-runtime.ts";
import type { EngineHost, EngineProgram } from "../engine/host.ts";
import { forgetSideQuestions } from "../engine/side-question.ts";
import { startInference } from "../engine/relay/inference-relay.ts";
import { ZundraLocalSettings } from "../permissions/local-settings.ts";
import type { RuntimeDependencies } from "../provisioning/runtime-dependencies.ts";
import { forgetHelperTurns } from "../subscription/helper-turn.ts";
import { forgetInferences } from "../subscription/inference/subscription-inference.ts";
import type { AgentSurroundings } from "../workbench-options.ts";

/** The program's own engine as an agent of chats; nothing where this system has none. */
export function makeEngineRuntime({
  options,
  customizations,
  subscription,
}: Pick<AgentSurroundings, "options" | "customizations" | "subscription">):
  EngineRuntime | undefined {
  const { root, ownEngine, paying, engines, googleAccount, cloud } = options;
  if (!ownEngine?.isSupported) return undefined;
  const { probe } = ownEngine;
  const settings = new ZundraLocalSettings(root);
  // The account's credential is lent only to homes below its own folder.
  const home =
    cloud && googleAccount
      ? googleAccount.deviceRuntimeHome(root)
      : join(root, "runtime", "zundra");
  void forgetSideQuestions(home).catch(() => undefined);
  void forgetHelperTurns(home).catch(() => undefined);
  // Those of the cloud's turns, all of which belong to the program's own start.
  if (!cloud) void forgetInferences(home).catch(() => undefined);
  return new EngineRuntime({
    home,
    resolve: () => ownEngine.resolve(),
    probe,
    startInference: (additions) => startInference({ ...paying, ...additions, probe }),
    getCapabilities: paying.getCapabilities,
    getPermissionRules: cloud?.permissionRules ?? (() => settings.read().permissions),
    engineEnv: engines.engineEnv,
    prepareCustomizations: (home) => customizations.apply(home),
    hasMainAgent: (name) => customizations.primaryAgent(name),
    googleAccount,
    subscription,
    hasMediaKey: () => Boolean(paying.getMediaKey?.() ?? paying.getKey()),
  });
}

/** What settings show of the engine, in the place of the Codex tool. */
export interface OwnEngineStatus {
  ready: boolean;
  available: boolean;
  installed: boolean;
  installedSource: NonNullable<EngineProgram["source"]> | null;
  canPrepare: boolean;
  downloadBytes: number;
  version: string | null;
  detail: string;
  permissions: string;
}

export async function inspectOwnEngine(
  engine: EngineHost,
  dependencies: RuntimeDependencies,
): Promise<OwnEngineStatus> {
  let found: EngineProgram | undefined;
  let detail = "Set up Zundra in Settings to continue.";
  let isBroken = false;
  try {
    found = await engine.resolve();
    if (found) detail = "Zundra is ready.";
  } catch (error) {
    isBroken = true;
    detail = error instanceof Error ? error.message : detail;
  }
  const ready = found !== undefined;
  const canPrepare = !ready && !isBroken && dependencies.canPrepare("zundra-acp");
  return {
    ready,
    available: ready || canPrepare,
    installed: ready || isBroken,
    installedSource: found?.source ?? null,
    canPrepare,
    downloadBytes: dependencies.downloadBytes("zundra-acp"),
    version: found?.version ?? null,
    detail,
    permissions: "Native tool approvals and workspace file rules; MCP has separate access",
  };
}

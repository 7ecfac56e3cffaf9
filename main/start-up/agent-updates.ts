import { join } from "node:path";
import type { AgentUpdateOperation } from "@zundra/protocol/records/updates";
import type { DesktopShell } from "@zundra/shell/desktop-shell";
import { withLimits } from "@zundra/system/limits";
import { programFolder } from "@zundra/system/program-folder";
import { inBackground } from "../in-background.ts";
import type { OpenWindows } from "../open-windows.ts";
import type { HandlersOf } from "../page-api/handlers.ts";
import { resolveMacHelper } from "../platform/mac-helper.ts";
import type { ProgramLife } from "../program-life.ts";
import { AgentUpdateManager } from "../workbench/updates/agents/agent-update-manager.ts";
import { UnfinishedUpdates } from "../workbench/updates/agents/unfinished-updates.ts";
import { Inspection } from "../workbench/updates/agents/inspection.ts";
import type { UpdateTargetId } from "../workbench/updates/agents/targets.ts";
import type { ReplacedTool } from "../workbench/provisioning/tool-replacements.ts";
import { familyOf } from "../workbench/updates/agent-families.ts";
import { AppLifecycle } from "../workbench/updates/apps/app-lifecycle.ts";
import { MacAppDriver } from "../workbench/updates/apps/mac-app-driver.ts";
import type { openOutsideApps } from "./outside-apps.ts";
import type { openWorkbench } from "./workbench.ts";

export interface AgentUpdatesStart {
  shell: Pick<DesktopShell, "application" | "system">;
  /** The application-support folder. */
  home: string;
  life: ProgramLife;
  windows: OpenWindows;
  work: Pick<ReturnType<typeof openWorkbench>, "workbench" | "agents" | "replacements">;
  outsideApps: Pick<ReturnType<typeof openOutsideApps>, "release">;
  /** The engine's own interface is at work for a service of the program. */
  hasTerminals: () => boolean;
  /** Looks again whether the agent that chats run on is there. */
  verifyRuntime: () => Promise<unknown>;
  onProblem: (error: unknown) => void;
}

const finishTasks = "Finish or stop this agent's running tasks in Zundra before updating.";
const finishOperation = "Wait for the active Zundra operation to finish before updating.";
const appIsChanging =
  "An agent app is opening or restarting. Wait for it to finish before updating.";
const closeCodex = "Close Codex desktop when its tasks have finished, then update its CLI.";
const isBeingUpdated =
  "This agent is being updated. Wait for the update to finish before opening or restarting its app.";
const finishBeforeRestart =
  "Finish or stop this agent's running tasks in Zundra before restarting its app.";

/** Which tool of the chats' it is. */
function toolOf(target: UpdateTargetId): ReplacedTool | undefined {
  if (target === "codex-cli") return "codex";
  return target === "claude-code-cli" ? "claude" : undefined;
}

/** Makes what keeps the agents on this computer up to date, and who must wait for it or holds it up. */
export function openAgentUpdates(options: AgentUpdatesStart) {
  const { shell, life, windows, work, outsideApps, verifyRuntime } = options;
  const { workbench, agents, replacements } = work;

  const hasBusyChat = (isConcerned: (agent: string) => boolean) =>
    workbench.turns.isAnyBusy &&
    workbench.store
      .summaries(true)
      .some(({ id, agent }) => isConcerned(agent ?? "zundra") && workbench.turns.isBusy(id));
  /** The user's own tool that chats of the program's own agent run on, if they don't on one of ours. */
  const toolOfZundra = async (): Promise<string | undefined> => {
    const engine = await agents.ownEngine();
    const source = engine ? engine.installedSource : agents.core.snapshot.installedSource;
    if (source !== "local") return undefined;
    return engine ? "antigravity-cli" : "codex-cli";
  };

  /** Whether chats work on the user's own copy of a tool. */
  const isUsed = async (tool: ReplacedTool): Promise<boolean> => {
    const { core } = agents;
    const found = tool === "codex" ? core.snapshot : await agents.inspectClaude();
    return found?.installedSource === "local";
  };

  const manager = new AgentUpdateManager({
    inspection: new Inspection({
      appRoot: programFolder,
      codexEngine() {
        const { phase, version, source } = agents.core.snapshot;
        return { installed: phase === "ready", version, source };
      },
      async ownEngine() {
        const status = await agents.ownEngine();
        return status && { ...status, source: status.installedSource };
      },
    }),
    async busyWith(target) {
      if (target === "antigravity-cli" && options.hasTerminals()) return finishOperation;
      if (apps.isOperating) return appIsChanging;
      const family = familyOf(target);
      const servesZundra = (await toolOfZundra()) === target;
      const isConcerned = (agent: string) =>
        agent === family || (agent === "zundra" && servesZundra);
      // Those that are busy while the update runs wait for it.
      const isRunning = family !== "antigravity" && replacements.ended(family) !== undefined;
      if (!isRunning && hasBusyChat(isConcerned)) return finishTasks;
      const isCodexOpen = target === "codex-cli" && (await apps.inspect("codex-app")).running;
      return isCodexOpen ? closeCodex : null;
    },
    resting: () => agents.restingCodex(),
    async downloadInPlaceOf(target) {
      const tool = toolOf(target);
      return tool && (await isUsed(tool)) ? agents.missingBytes(tool) : undefined;
    },
    // An update that was called off must not wait for its turn: a quit stands there, and waits for it.
    beforeUpdate: (target, signal) =>
      withLimits({ signal }, () =>
        life.serialize(async () => {
          const tool = toolOf(target);
          const serves = tool !== undefined && (await isUsed(tool));
          if (signal.aborted) return;
          if (serves) replacements.begin(tool);
          if (tool === "codex") await agents.restCodex();
          await outsideApps.release(target);
        }),
      ),
    async afterUpdate(target) {
      const tool = toolOf(target);
      if (tool === "codex") await agents.core.inspectInstalled().catch(() => {});
      if (tool === "claude") await agents.inspectClaude(true)?.catch(() => {});
      if (tool) replacements.end(tool);
      await verifyRuntime();
      workbench.events.emit("event", { type: "agents-updated" });
    },
    openAddress: (address) => shell.system.openAddress(address),
    unfinished: new UnfinishedUpdates(
      join(options.home, "unfinished-agent-updates.json"),
      options.onProblem,
    ),
  });
  const { packaged, resourcesFolder } = shell.application;
  const helper = resolveMacHelper({
    name: "agent-lifecycle",
    folder: join(resourcesFolder, "agent-lifecycle"),
    buildPrefix: "appkit-v1-",
    developmentCache: packaged ? undefined : join(programFolder, "dist", "zundra-app-control"),
  });
  const apps = new AppLifecycle({
    driver: new MacAppDriver(helper),
    blockers(target, action) {
      if (isUpdating(target)) return [{ code: "updating", message: isBeingUpdated }];
      const family = familyOf(target);
      const isInUse = action === "restart" && hasBusyChat((agent) => agent === family);
      return isInUse ? [{ code: "busy", message: finishBeforeRestart }] : [];
    },
  });
  apps.on("progress", (progress) => windows.broadcast("agent-apps:progress", progress));
  manager.on("progress", (operation) => windows.broadcast("agent-updates:progress", operation));

  inBackground(manager.repair());

  const running = (): AgentUpdateOperation[] =>
    manager.status().filter(({ complete }) => !complete);
  /** Whether a tool or app of the same maker is being replaced. */
  const isUpdating = (id: string) =>
    running().some(({ target }) => familyOf(target) === familyOf(id));
  const operations: HandlersOf<"agentUpdates" | "agentApps"> = {
    "agent-apps:list": () => apps.list(),
    "agent-apps:plan": (_page, target, action) => apps.plan(target, action),
    "agent-apps:execute": (_page, planId) => apps.execute(planId),
    "agent-updates:list": () => manager.list(),
    "agent-updates:check": (_page, target) => manager.check(target),
    "agent-updates:plan": (_page, target) => manager.plan(target),
    "agent-updates:execute": (_page, planId) => manager.execute(planId),
    "agent-updates:status": (_page, operationId) => {
      const all = manager.status();
      if (operationId == null) return all;
      return all.find((operation) => operation.operationId === operationId) ?? null;
    },
    "agent-updates:cancel": (_page, operationId) => manager.cancel(operationId),
  };
  return {
    operations: [operations],
    /** Without it nobody can tell anything of the agents' desktop apps. */
    hasAppControls: helper !== undefined,
    isAnyRunning: () => running().length > 0,
    isUpdating,
    service: {
      async stop() {
        await manager.stop();
        await apps.stop();
      },
      resume() {
        manager.resume();
        apps.resume();
      },
    },
  };
}

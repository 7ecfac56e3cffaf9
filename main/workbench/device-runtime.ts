import { join } from "node:path";
import type { Agents } from "./agents/agents.ts";
import { deviceAgents } from "./agents/device-agents.ts";
import type { CloudSide } from "./cloud-side.ts";
import { createWorkbench } from "./create-workbench.ts";
import type { TurnOwner } from "./tools/turn-artifacts.ts";
import type { WindowService } from "./tools/service/service-options.ts";
import type { Workbench } from "./workbench.ts";
import type { AgentSurroundings, WorkbenchOptions } from "./workbench-options.ts";
import type { PayingOptions } from "./contracts/paying-options.ts";

/** Of a workbench for one chat of the cloud. */
export interface DeviceRuntimeOptions {
  /** Everything that it keeps lies there. */
  root: string;
  paying: PayingOptions;
  /** Whether the chat's account is still signed in. */
  authorize: () => boolean;
  cloud: Omit<CloudSide, "permissionRules">;
}

export interface DeviceRuntimeParent {
  /** Those of the program's own workbench. */
  options: WorkbenchOptions;
  workbench: Pick<Workbench, "agents" | "googleWorkspace" | "permissionRules">;
  makeAgents: (surroundings: AgentSurroundings) => Agents;
}

/** Searches and pictures are the cloud's own tools: its model answers, and does nothing else. */
const answersAlone = {
  googleSearch: false,
  urlContext: false,
  imageGeneration: false,
  chartRendering: false,
  codeExecution: false,
  fileSearch: false,
  webSearchSidecar: "off",
};

/** The user sees the cloud's chat, so what is done for it is done under that name. */
function forTurnOf<More extends unknown[]>(
  turn: CloudSide["turn"],
  service: WindowService<More>,
): WindowService<More> {
  const served = new Map<string, TurnOwner>();
  return {
    get tools() {
      return service.tools;
    },
    call(owner, ...order) {
      const { chatId, turnId } = turn();
      served.set(owner.turnId, { chatId, turnId });
      return service.call({ ...owner, chatId, turnId }, ...order);
    },
    async end({ turnId }) {
      const theirs = served.get(turnId);
      served.delete(turnId);
      if (theirs) await service.end(theirs);
    },
  };
}

/**
 * A workbench of its own for a chat that belongs to the cloud, beside the program's. What the user has installed and
 * signed in to on this computer is the same in both, and so is what they allow.
 */
export function createDeviceRuntime(
  { options, workbench, makeAgents }: DeviceRuntimeParent,
  { root, paying, authorize, cloud }: DeviceRuntimeOptions,
): Workbench {
  const { googleWorkspace } = options;
  return createWorkbench({
    ...options,
    root,
    workspaceDirectory: join(root, "workspaces"),
    paying,
    account: { authorize },
    googleWorkspace: googleWorkspace && {
      ...googleWorkspace,
      accountToken: workbench.googleWorkspace.getGoogleAccessToken,
    },
    browser: options.browser && forTurnOf(cloud.turn, options.browser),
    computer: options.computer && forTurnOf(cloud.turn, options.computer),
    cloud: { ...cloud, permissionRules: () => workbench.permissionRules.read().permissions },
    makeAgents(surroundings) {
      const answering = {
        ...paying,
        getCapabilities: () => ({
          ...answersAlone,
          nativeSubscriptionReplay: paying.getGeminiFetch?.() !== undefined,
        }),
      };
      const around = { ...surroundings.options, paying: answering };
      return deviceAgents(makeAgents({ ...surroundings, options: around }), workbench.agents);
    },
  });
}

import { systemClock } from "@zundra/system/clock";
import { scheduleTools } from "../automation/schedule-tools.ts";
import { bridgeProgram } from "../tools/service/bridge-program.ts";
import { gatewayFunctions } from "../tools/gateway-functions.ts";
import type { Subscription } from "../subscription/subscription.ts";
import { ToolApprovals } from "../tools/tool-approvals.ts";
import { ToolService } from "../tools/service/tool-service.ts";
import { ProgramTools } from "../tools/turn-tools.ts";
import type { Families } from "../workbench.ts";
import type { Family } from "./family.ts";

export const toolFamily: Family<"tools"> = {
  make: {
    // Agents are made with them, and nearly everything that the tools reach needs the agents.
    tools: (all) =>
      new ProgramTools({
        service: toolService(all),
        reports: { turnChanged: (...change) => all.reports.turnChanged(...change) },
        usage: all.usage,
        servers: all.extensions.effectiveMcpServers,
        file: (chatId, path) => all.files.scope.file(chatId, path),
        refusal: new ToolApprovals((...question) => all.requests.ask(...question)).refusal,
        additionalTools: all.options.cloud?.additionalTools,
        hasOwnEngine: all.options.ownEngine?.isSupported ?? false,
        emit: all.emit,
      }),
  },
  join({ ending, tools }) {
    ending.add({
      stop: () => tools.stop(),
      stopInference: () => tools.stopInference(),
      stopSubscription: () => tools.stopSubscription(),
    });
  },
};

const subscriptionTools = (subscription: Subscription) => ({
  subscriptionClient: subscription.client,
  isGoogleSubscriptionAvailable: () => subscription.isConnected,
  prepareSubscription: () => subscription.refresh(),
});

function toolService(all: Families): ToolService {
  const { paying, engines, root, toolGateway, cloud } = all.options;
  return new ToolService({
    root,
    gateway: toolGateway ?? gatewayFunctions(),
    bridge: engines.toolBridge ?? bridgeProgram(),
    getKey: () => paying.getMediaKey?.() ?? paying.getKey(),
    refreshKey: paying.refreshKey,
    getApiBillingSource: paying.getApiBillingSource,
    getGeminiBaseUrl: paying.getGeminiBaseUrl,
    getCapabilities: paying.getCapabilities,
    ...(all.googleWorkspace.isOffered && {
      getGoogleAccessToken: all.googleWorkspace.getGoogleAccessToken,
      workspaceAddress: all.options.googleWorkspace?.workspaceAddress,
    }),
    onReadImages: async ({ chatId, turnId }, paths, images) => {
      const taken = all.tools.takeImages({ chatId, turnId }, paths, images);
      if (taken) return taken;
      const runtime = all.turns.running(chatId)?.runtime;
      return (await runtime?.takeImages?.({ chatId, turnId }, paths, images)) ?? false;
    },
    ...(all.subscription && subscriptionTools(all.subscription)),
    schedules: scheduleTools(() => ({
      schedules: all.schedules,
      scheduleRequests: all.scheduleRequests,
      store: all.store,
      clock: all.options.clock ?? systemClock,
    })),
    browser: all.options.browser,
    computer: all.options.computer,
    peers: cloud
      ? { call: cloud.callPeers, take: cloud.takeMail }
      : {
          call: ({ chatId, turnId }, name, args, signal) =>
            all.peers.sessions.call(chatId, turnId, name, args, signal),
          take: ({ chatId, turnId }) => all.peers.boundaryMail(chatId, turnId),
        },
    delegatedCall: cloud?.delegatedCall,
  });
}

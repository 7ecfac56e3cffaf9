import { join } from "node:path";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { programFolder } from "@zundra/system/program-folder";
import type { PeerLinks } from "../automation/peer-links.ts";
import type { ChatReports } from "../chats/chat-reports.ts";
import type { Requests } from "../turns/requests.ts";
import type { UsageStore } from "../usage/usage-store.ts";
import type { WorkbenchOptions } from "../workbench-options.ts";
import { gatewayFunctions } from "./gateway-functions.ts";
import { ToolApprovals } from "./tool-approvals.ts";
import { ToolService } from "./tool-service.ts";
import { ProgramTools } from "./turn-tools.ts";

/** The Workbench around the tools. Later families are asked for when they are needed. */
export interface ToolSurroundings {
  options: WorkbenchOptions;
  reports: () => ChatReports;
  requests: () => Requests;
  usage: () => UsageStore;
  peers: () => PeerLinks;
  file: (chatId: string, path: string) => string;
  servers: () => Readonly<Record<string, unknown>>;
  emit: (event: WorkbenchEvent) => void;
}

const builtBridge = () => ({
  command: process.execPath,
  args: [join(programFolder, "dist/main/tool-bridge.mjs")],
});

export function programTools(around: ToolSurroundings): ProgramTools {
  const { options, reports, requests, usage, peers, file, servers, emit } = around;
  const { paying, engines, root } = options;
  const service = new ToolService({
    root,
    gateway: options.toolGateway ?? gatewayFunctions(),
    bridge: engines.toolBridge ?? builtBridge(),
    getKey: () => paying.getMediaKey?.() ?? paying.getKey(),
    refreshKey: paying.refreshKey,
    getApiBillingSource: paying.getApiBillingSource,
    getGeminiBaseUrl: paying.getGeminiBaseUrl,
    getCapabilities: paying.getCapabilities,
    peers: {
      call: ({ chatId, turnId }, name, args, signal) =>
        peers().sessions.call(chatId, turnId, name, args, signal),
      take: ({ chatId, turnId }) => peers().boundaryMail(chatId, turnId),
    },
  });
  const approvals = new ToolApprovals((...question) => requests().ask(...question));
  return new ProgramTools({
    service,
    reports: { turnChanged: (...change) => reports().turnChanged(...change) },
    usage: { record: (input) => usage().record(input) },
    servers,
    file,
    refusal: approvals.refusal,
    emit,
  });
}

import { ownToolServers, isPeerToolName } from "@zundra/protocol/tool-names";
import type { CodexLine } from "../contracts/chat-routing.ts";
import type { CodexTools, OfferedTool, OwnToolCall } from "../contracts/codex-tools.ts";
import type { EngineReply } from "./app-server-connection.ts";

const object = (properties: object) => ({
  type: "object",
  properties,
  required: Object.keys(properties),
  additionalProperties: false,
});

const namespaceTools: readonly OfferedTool[] = [
  {
    name: "list_tools",
    description:
      "List currently enabled Google search/chart and provider-aware image tools with schemas and billing. Availability can change between turns.",
    inputSchema: object({}),
  },
  {
    name: "call",
    description:
      "Call a tool from list_tools with its exact name and argument object. The host binds execution to this native thread and turn.",
    inputSchema: object({ name: { type: "string" }, arguments: { type: "object" } }),
  },
];

/**
 * Who doesn't see that messages can be sent, or work planned, makes do with something that ends with the turn; and a
 * project that lies elsewhere can be reached by nothing else.
 */
const isAlwaysSeen = (tool: string) =>
  isPeerToolName(tool) || tool === "schedule_task" || tool.startsWith("workspace_");

/** The program's own tools as a new thread learns of them. */
export function toolNamespace(offered: readonly OfferedTool[], line: CodexLine) {
  const tools = offered.map((tool) => ({
    ...tool,
    // The makers' own models look for tools when they need them.
    ...(line === "codex" && { deferLoading: !isAlwaysSeen(tool.name) }),
  }));
  return {
    type: "namespace",
    name: ownToolServers[0],
    description:
      "App-owned media. Discover current Settings availability, exact schemas and billing before calling.",
    tools: [...namespaceTools, ...tools].map((tool) => ({ type: "function", ...tool })),
  };
}

/** Lets the program's own tools answer a call that came from a turn. Never fails. */
export async function callOwnTool(
  tools: CodexTools | undefined,
  { chatId, turnId }: Pick<OwnToolCall, "chatId" | "turnId">,
  { callId, tool, namespace, arguments: given }: Record<string, unknown>,
): Promise<EngineReply> {
  if (!tools || !ownToolServers.slice(0, 2).includes(String(namespace))) {
    return { refusal: "No exact active media owner matches this dynamic tool call." };
  }
  try {
    const call = { callId: String(callId), tool: String(tool), arguments: given };
    return { result: await tools.call({ chatId, turnId, ...call }) };
  } catch {
    return { refusal: "The owned media operation could not be completed." };
  }
}

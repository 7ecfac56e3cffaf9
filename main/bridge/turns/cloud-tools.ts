import type { ToolDefinition } from "@zundra/gateway/tools/catalog";
import type { BridgeDesktopTurnStart } from "@zundra/protocol/bridge";
import type { ToolCallResult } from "@zundra/protocol/tool-results";
import { isRecord, recordsIn, textOf } from "@zundra/protocol/values";
import { CloudWorkspaceTools } from "../../cloud/workspace-tools.ts";
import type { CloudSide } from "../../workbench/cloud-side.ts";
import type { DesktopTurnProxy } from "./turn-proxy.ts";

const projectTool =
  /^workspace_(read_file|list_files|search_project|write_file|edit_file|run_command|manage_command)$/;

/** Whether the cloud pays for the turn's model, and so for whatever else it asks of Google. */
export const isPaidByCloud = ({ billingSource }: BridgeDesktopTurnStart): boolean =>
  billingSource === "google-api" || billingSource === "zundra-credits";

/** Tools that the service brings for this turn alone. */
export const additionalTools = (given: unknown): ToolDefinition[] =>
  recordsIn(given).flatMap(({ name, description, inputSchema }) =>
    typeof name === "string" && isRecord(inputSchema)
      ? [{ name, description: textOf(description), inputSchema }]
      : [],
  );

/**
 * Has the cloud do what a turn's tools can't do here: what it pays for, what it knows of the chat, and the work on a
 * project that lies there. All else stays on this computer.
 */
export function cloudTools(
  start: () => BridgeDesktopTurnStart,
  proxy: DesktopTurnProxy,
  origin: string,
): CloudSide["delegatedCall"] {
  return async (owner, name, args, requestId, signal, onProgress) => {
    const turn = start();
    const tool = projectTool.exec(name)?.[1];
    if (tool !== undefined && turn.execution === "cloud" && turn.workspaceTools) {
      const project = new CloudWorkspaceTools(turn.workspaceTools, origin);
      return asToolResult(await project.call(tool, args, requestId, signal));
    }
    const isTheirs =
      isPaidByCloud(turn) ||
      Boolean(turn.toolBillingSource) ||
      name.startsWith("mcp_") ||
      // What is planned here would be forgotten with the turn.
      name === "schedule_task" ||
      additionalTools(turn.additionalTools).some((own) => own.name === name);
    if (!isTheirs) return undefined;
    return asToolResult(await proxy.tool({ owner, name, args, requestId, signal, onProgress }));
  };
}

export function asToolResult(result: unknown): ToolCallResult {
  if (isRecord(result) && Array.isArray(result.content)) return result as unknown as ToolCallResult;
  return { content: [{ type: "text", text: JSON.stringify(result ?? null) }] };
}

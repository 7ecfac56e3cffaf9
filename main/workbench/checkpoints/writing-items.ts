import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord } from "@zundra/protocol/values";
import { isSafeReadOnlyShellCommand } from "../permissions/read-only-commands.ts";
import {
  checkClaudeReadOnlyTool,
  checkZundraReadOnlyTool,
} from "../permissions/read-only-guard.ts";

const toolCalls = new Set(["dynamicToolCall", "mcpToolCall"]);
const commands = new Set(["commandExecution", "backgroundTask"]);

/**
 * Whether anything that the agent did could have written files besides those that its items name. If
 * nothing could, such files are the work of somebody else.
 */
export function couldWriteUnnamedFiles(items: readonly TurnItem[]): boolean {
  return items.some((item) => {
    if (item.status === "declined") return false;
    if (commands.has(item.type)) return !isSafeReadOnlyShellCommand(item.command);
    if (toolCalls.has(item.type)) return !isReadingTool(item);
    return couldWriteUnnamedFiles(item.items ?? []);
  });
}

function isReadingTool({ tool, name, server, arguments: given }: TurnItem): boolean {
  const ownName = tool ?? name ?? "";
  const fullName = server ? `mcp__${server}__${ownName}` : ownName;
  const input = isRecord(given) ? given : {};
  return (
    checkZundraReadOnlyTool(fullName, undefined, input).allowed ||
    checkClaudeReadOnlyTool(fullName, input).allowed
  );
}

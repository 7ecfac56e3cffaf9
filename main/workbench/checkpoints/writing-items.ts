import { basename } from "node:path";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, textOf } from "@zundra/protocol/values";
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

/** So many characters don't stand in a command and in a user's file by chance. */
const tellingLength = 16;

/**
 * Whether a command held the file's name and its whole text, as when an agent writes with `cat`. A short text proves
 * nothing unless the command wrote into a file of that name.
 */
export function isWrittenByCommand(
  items: readonly TurnItem[],
  path: string,
  text: string | null,
): boolean {
  const words = text === null ? "" : plain(text);
  if (words === "") return false;
  const name = plain(basename(path));
  const isWriter = (item: TurnItem): boolean => {
    const command = commands.has(item.type) ? plain(commandText(item.command)) : "";
    const isTold =
      words.length < tellingLength ? writesInto(command, name) : command.includes(name);
    return (isTold && command.includes(words)) || (item.items ?? []).some(isWriter);
  };
  return items.some(isWriter);
}

const writesInto = (command: string, name: string): boolean =>
  [...command.matchAll(/>\s*([^\s;&|<>]+)/g)].some(([, place = ""]) => basename(place) === name);

const commandText = (command: unknown): string =>
  Array.isArray(command) ? command.join(" ") : textOf(command);

/** Without what a shell needs to hold the text together. */
const plain = (text: string): string =>
  text
    .replaceAll(String.raw`\n`, "\n")
    .replaceAll(/[\\'"]/g, "")
    .trim();

function isReadingTool({ tool, name, server, arguments: given }: TurnItem): boolean {
  const ownName = tool ?? name ?? "";
  const fullName = server ? `mcp__${server}__${ownName}` : ownName;
  const input = isRecord(given) ? given : {};
  return (
    checkZundraReadOnlyTool(fullName, undefined, input).allowed ||
    checkClaudeReadOnlyTool(fullName, input).allowed
  );
}

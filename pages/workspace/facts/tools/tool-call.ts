import { ownToolCallForm, ownToolServers } from "@zundra/protocol/tool-names";
import { firstText, isRecord, textStart } from "@zundra/protocol/values";
import { rememberedByText } from "./remembered.ts";

export { firstText };

export type ToolArguments = Record<string, unknown>;

/** What of a turn's item tells which tool was called, and how. */
export interface ToolCallItem {
  tool?: string | undefined;
  name?: string | undefined;
  server?: string | undefined;
  namespace?: string | undefined;
  arguments?: unknown;
  input?: unknown;
}

export interface ParsedToolCall {
  rawName: string;
  rawServer: string;
  args: ToolArguments;
}

const ownServerCall = new RegExp(ownToolCallForm, "i");
const callOfAnyTool = /(?:^|[.:/])(?:call|plugin_call|call_mcp_tool)$/i;

/** The one form of a call, however its agent spells it. */
export function parseToolCall(item: ToolCallItem): ParsedToolCall {
  const givenName = firstText([item.tool, item.name]);
  const givenServer = firstText([item.server, item.namespace]);
  const args = parseToolArgs(item.arguments ?? item.input);

  const [, ownServer, ownTool] = ownServerCall.exec(givenName) ?? [];
  const rawName = ownTool?.trim() ?? givenName;
  const rawServer = givenServer || (ownServer ?? "");
  if (!callOfAnyTool.test(rawName)) return { rawName, rawServer, args };

  const { ToolName, ServerName, name, server } = args;
  if (isFilled(ToolName)) {
    return {
      rawName: ToolName.trim(),
      rawServer: isFilled(ServerName) ? ServerName.trim() : rawServer,
      args: parseToolArgs(args.Arguments ?? args.arguments),
    };
  }
  if (!isFilled(name)) return { rawName, rawServer, args };
  return {
    rawName: name.trim(),
    rawServer: isFilled(server) ? server.trim() : rawServer,
    args: parseToolArgs(args.arguments ?? args.input),
  };
}

const isFilled = (value: unknown): value is string => typeof value === "string" && value !== "";

/** Arguments come as a record or as its JSON text; anything else counts as none. */
export function parseToolArgs(value: unknown): ToolArguments {
  const given = typeof value === "string" ? parseJson(value, "{") : value;
  return isRecord(given) ? given : {};
}

/** The value of a JSON text that begins with one of `openings`; nothing for any other text. */
export function parseJson(text: string, openings: string): unknown {
  const start = text.search(/\S/);
  if (start < 0 || !openings.includes(text.charAt(start))) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const dottedOwnName = new RegExp(`^(?:${ownToolServers.join("|")})[./:]([a-z]\\w*)$`, "i");

/** The bare name of a call to one of our own tools; nothing for other tools. */
export function zundraToolShortName(name: string): string | undefined {
  const given = name.trim();
  return ownServerCall.exec(given)?.[2] ?? dottedOwnName.exec(given)?.[1];
}

/** "mcp__github__create_issue" is "create_issue" of the server "github". */
export const splitToolName = rememberedByText((name): { server: string; tool: string } => {
  const [, server = "", tool = name] =
    ownServerCall.exec(name) ?? /^mcp__([^_]+(?:_[^_]+)*?)__(.+)$/.exec(name) ?? [];
  return { server, tool: withoutNamespace(tool) };
});

const withoutNamespace = (name: string) => name.replace(/^(?:functions|tools)\./, "");

/** The name by which our own tools are known; that of other tools as it is. */
export const shortToolName = rememberedByText(
  (name): string => zundraToolShortName(name) ?? withoutNamespace(name),
);

/** Tool names as users read them: "create_pull_request" is "Create pull request". */
export const toolDisplayName = rememberedByText((name): string =>
  readableName(lastNamePart(splitToolName(name).tool)),
);

/** Any name that was written for machines: "readFile" is "Read File". */
export function readableName(name: string): string {
  const words = separateWords(name).replaceAll("_", " ").trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** "AskUserQuestion" is "Ask_User_Question". */
export function separateWords(name: string): string {
  return name.replace(/(?<=[a-z])(?<!Git(?=Hub|Lab))(?=[A-Z])/g, "_");
}

export function lastNamePart(name: string): string {
  return name.split(/[.:/]/).at(-1) ?? "";
}

/** A text as one line of at most `max` characters. */
export function truncateText(text: string, max = 96): string {
  let line = "";
  for (const [word] of text.matchAll(/\S+/g)) {
    line += line ? ` ${word}` : word;
    if (line.length > max) return `${textStart(line, max - 1)}…`;
  }
  return line;
}

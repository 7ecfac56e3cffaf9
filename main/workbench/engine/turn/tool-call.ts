import { isAbsolute, join, resolve } from "node:path";
import { imageTaskPaths, imageTasks } from "@zundra/gateway/tools/images";
import { canonicalToolArguments } from "@zundra/gateway/tools/arguments";
import { ownToolName } from "@zundra/protocol/tool-names";
import { isRecord, recordsIn } from "@zundra/protocol/values";

type Fields = Record<string, unknown>;

/** All that is known of one tool call: what the engine told piece by piece, and what the program found out. */
export interface ToolCall {
  toolCallId: string;
  title?: string;
  /** What the tool does, in the protocol's words: "read", "edit", "delete", "move", "search", "execute", … */
  kind?: string;
  /** "pending", "in_progress", "completed" or "failed"; "declined" is ours. */
  status?: string;
  name?: string;
  serverName?: string;
  error?: string;
  rawInput?: unknown;
  rawOutput?: unknown;
  content?: Fields[];
  locations?: Fields[];
  execution?: { startedAt?: string; completedAt?: string };
  stepIdx?: number;
  /** Which of the engine's own recorded outputs it reads. */
  internalToolOutput?: { step: number };
  /** Its result was looked for in the engine's records, whether or not it was there. */
  resultHydrated?: boolean;
  /** The records were out of reach. */
  resultRecoveryError?: boolean;
}

const longestId = 512;
const textFields = ["title", "kind", "status", "name", "serverName", "error"] as const;

export const isToolCallId = (id: unknown): id is string =>
  typeof id === "string" && id !== "" && id.length <= longestId;

/** What an update of the engine's says of a call; nothing when it names none. Members of a wrong type don't count. */
export function readToolCall(update: unknown): ToolCall | undefined {
  if (!isRecord(update) || !isToolCallId(update.toolCallId)) return undefined;
  const call: ToolCall = { toolCallId: update.toolCallId };
  for (const name of textFields) {
    const value = update[name];
    if (typeof value === "string") call[name] = value;
  }
  if (update.rawInput != null) call.rawInput = update.rawInput;
  if (update.rawOutput != null) call.rawOutput = update.rawOutput;
  if (Array.isArray(update.content)) call.content = recordsIn(update.content);
  if (Array.isArray(update.locations)) call.locations = recordsIn(update.locations);
  return call;
}

export const inputOf = ({ rawInput }: Pick<ToolCall, "rawInput">): Fields =>
  isRecord(rawInput) ? rawInput : {};

/** The first of the named fields that is a text, and not an empty one. */
export function firstText(fields: Fields, names: readonly string[]): string | undefined {
  const found = names.map((name) => fields[name]);
  return found.find((value): value is string => typeof value === "string" && value !== "");
}

const itemStatuses: Readonly<Record<string, string>> = {
  pending: "starting",
  in_progress: "inProgress",
  completed: "completed",
  failed: "failed",
  declined: "declined",
};

/** The protocol's word in the words of items. */
export const itemStatus = (status: unknown): string | undefined =>
  typeof status === "string" ? itemStatuses[status] : undefined;

export const hasFinished = (status: string | undefined): boolean =>
  status === "completed" || status === "failed" || status === "declined";

export const toolNameOf = (call: ToolCall): string => {
  const named = firstText(inputOf(call), ["ToolName", "toolName"]);
  return call.name || named || call.kind || "tool";
};

const ownServers: ReadonlySet<unknown> = new Set(["zundra_tools", "zundra_media"]);

/** Their arguments name the server and its tool. With any other, the model could claim to call something harmless. */
const wrappers: ReadonlySet<string> = new Set(["call_mcp_tool", "plugin_call"]);
const wrapperFields =
  /^(?:ServerName|serverName|ToolName|toolName|Arguments|arguments|toolSummary|toolAction)$/;

/**
 * Which tool of which server a call uses. Of the engine's own tools only the name is given. Where one underscore ends
 * the server's name, the turn's `servers` tell it apart; the call's own word is good enough for the transcript alone.
 */
export function serverToolOf(
  call: ToolCall,
  servers?: readonly string[],
): { server: string | undefined; tool: string } {
  const { name = "" } = call;
  const input = inputOf(call);
  const named = firstText(input, ["ServerName", "serverName"]);
  if (wrappers.has(name)) {
    return { server: named ?? "", tool: firstText(input, ["ToolName", "toolName"]) ?? name };
  }
  const [fitting, ...others] = (servers ?? [named]).filter((one) => name.startsWith(`mcp_${one}_`));
  const server =
    /^mcp__(.+?)__/.exec(name)?.[1] ??
    /^mcp_(zundra_tools|zundra_media)_/.exec(name)?.[1] ??
    // No rule is about an unknown one.
    (others.length === 0 && fitting ? fitting : name.startsWith("mcp_") ? "" : undefined);
  const prefix = [`mcp__${server}__`, `mcp_${server}_`].find((start) => name.startsWith(start));
  return { server, tool: name.slice(prefix?.length ?? 0) };
}

/** What the called tool of a server gets: the engine also shows such calls as if they came through a wrapper. */
export function ownArgumentsOf(call: ToolCall): unknown {
  const input = inputOf(call);
  const isWrapped =
    wrappers.has(call.name ?? "") || Object.keys(input).every((key) => wrapperFields.test(key));
  return isWrapped ? parsed(input.Arguments ?? input.arguments ?? {}) : input;
}

export const serverNameOf = (call: ToolCall): string | undefined =>
  call.name === undefined
    ? (firstText(inputOf(call), ["ServerName", "serverName"]) ?? call.serverName)
    : (serverToolOf(call).server ?? call.serverName);

/** The arguments of a call as its tool gets them. */
export function argumentsOf(call: ToolCall): unknown {
  const input = inputOf(call);
  const given = input.Arguments ?? input.arguments ?? call.rawInput ?? {};
  const isOwn = ownServers.has(serverNameOf(call)) || ownToolName(toolNameOf(call)) !== undefined;
  if (!isOwn) return given;
  const read = parsed(given);
  if (!isRecord(read)) return given;
  // A note that the engine has its models write about each call.
  const { toolSummary: _summary, ...rest } = read;
  return rest;
}

function parsed(value: unknown): unknown {
  if (typeof value !== "string") return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}

const pathFields = [
  "TargetFile",
  "AbsolutePath",
  "FilePath",
  "file_path",
  "path",
  "Path",
  "DirectoryPath",
  "SearchDirectory",
  "SearchPath",
  "Directory",
];
const movedFields = ["SourceFile", "DestinationFile", "SourcePath", "DestinationPath"];

/** Every path that a call names, absolute. The engine's "~" is its private home. */
export function changePaths(call: ToolCall, cwd: string, home?: string): string[] {
  const input = inputOf(call);
  const texts = [
    ...pathFields.map((name) => input[name]),
    ...imagePaths(call),
    ...movedFields.map((name) => input[name]),
    ...(call.locations ?? []).map(({ path }) => path),
    ...diffsOf(call).map(({ path }) => path),
  ];
  const paths = texts.filter((path): path is string => typeof path === "string" && path !== "");
  const absolute = paths.map((path) =>
    home !== undefined && path.startsWith("~/") ? join(home, path.slice(2)) : resolve(cwd, path),
  );
  return [...new Set(absolute)];
}

const imageReading = /(?:^|_)(?:read|inspect)_images$/;

/** Which pictures a call of the program's own tools wants to see. */
function imagePaths(call: ToolCall): string[] {
  const names = [call.name, inputOf(call).ToolName];
  if (!names.some((name) => typeof name === "string" && imageReading.test(name))) return [];
  const input = inputOf(call);
  return pathsOfImageTasks(parsed(input.Arguments ?? input.arguments ?? call.rawInput));
}

/** Nothing for arguments that the tool would refuse anyway. */
export function pathsOfImageTasks(args: unknown): string[] {
  if (!isRecord(args)) return [];
  const { paths, tasks } = canonicalToolArguments(args);
  const plain = Array.isArray(paths) ? paths.filter((path) => typeof path === "string") : [];
  if (tasks === undefined) return plain;
  try {
    return [...new Set([...plain, ...imageTaskPaths(imageTasks({ tasks }, isAbsolute))])];
  } catch {
    return plain;
  }
}

interface FileDiff {
  path: string;
  oldText: string | undefined;
  newText: string;
}

const diffsOf = ({ content = [] }: ToolCall): Fields[] =>
  content.filter(({ type }) => type === "diff");

/** What the call did to the file, where the engine says so. */
export function diffOf(call: ToolCall, path: string, cwd: string): FileDiff | undefined {
  for (const { path: named, oldText, newText } of diffsOf(call)) {
    if (typeof named !== "string" || typeof newText !== "string") continue;
    if (resolve(cwd, named) !== path) continue;
    return { path, oldText: typeof oldText === "string" ? oldText : undefined, newText };
  }
  return undefined;
}

/** All that a call brought back, its shown parts and its raw output together. */
export function renderedOutput({ content = [], rawOutput }: ToolCall): unknown {
  const blocks = content.flatMap((part) =>
    part.type === "content" && part.content ? [part.content] : [],
  );
  if (blocks.length === 0) return rawOutput;
  if (rawOutput === undefined) return { content: blocks };
  if (!isRecord(rawOutput) || Object.keys(rawOutput).length === 0) {
    return { content: blocks, output: rawOutput };
  }
  return { content: blocks, ...rawOutput };
}

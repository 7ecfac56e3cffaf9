import { ownToolServers } from "@zundra/protocol/tool-names";
import type { TurnItem } from "@zundra/protocol/records/turn";
import { isRecord, textOf, trimmedText } from "@zundra/protocol/values";
import { searchArgumentKey } from "./argument-key.ts";

type Fields = Record<string, unknown>;

const servers = ownToolServers.join("|");
const wrapperCall = /^(?:(?:zundra_tools|zundra_media)[./:_-])?call$/i;
const agentWrapper = /^(?:call_mcp_tool|plugin_call)$/i;
const callPrefix = new RegExp(`^mcp__?(?:${servers})__?`, "i");
const serverPrefix = new RegExp(`^(?:${servers})[./:]`, "i");

function parsed(value: unknown): unknown {
  if (typeof value !== "string") return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}

/** Which of the program's own tools an item shows a call of, by whatever road it was called; or "". */
export function ownToolOf(shown: TurnItem): string {
  const item: Fields = shown;
  const raw = textOf(item.tool) || textOf(item.name);
  const given = parsed(item.arguments) ?? item.input;
  const args = isRecord(given) ? given : {};
  const server = textOf(item.server) || textOf(item.namespace) || textOf(args.ServerName);
  if (server && !ownToolServers.includes(server)) return "";
  const inner = wrapperCall.test(raw)
    ? args.name
    : agentWrapper.test(raw)
      ? args.ToolName
      : undefined;
  const name = typeof inner === "string" ? inner : raw;
  return name.replace(callPrefix, "").replace(serverPrefix, "").trim();
}

export function hasRequestId(shown: TurnItem, requestId: unknown): boolean {
  if (typeof requestId !== "string" || !requestId) return false;
  const { id, callId, call_id: otherId, requestId: ownId }: Fields = shown;
  return [id, callId, otherId, ownId].includes(requestId);
}

/** The arguments of a call, out of whatever the agent has wrapped them into. */
function argumentsOf({ arguments: args, input }: Fields): Fields | undefined {
  const given = parsed(args ?? input ?? {});
  const wrapped = isRecord(given) ? (given.arguments ?? given.Arguments) : undefined;
  const found = wrapped === undefined ? given : parsed(wrapped);
  return isRecord(found) ? found : undefined;
}

export interface AnsweredCall {
  tool: string;
  argumentKey?: string | undefined;
  payload?: Fields | undefined;
}

/** Whether an item shows a call with the arguments that were answered. */
export function mediaArgumentsMatch(
  item: TurnItem,
  { tool, argumentKey, payload }: AnsweredCall,
): boolean {
  let args = argumentsOf(item);
  if (!args) return false;
  if (tool === "read_url" && ownToolOf(item) === "read_url_content") {
    args = { url: args.Url ?? args.url, mode: "auto" };
  }
  if (argumentKey) return searchArgumentKey(tool, args) === argumentKey;
  if (!payload) return false;
  if (tool === "search_places") {
    const key = searchArgumentKey(tool, args);
    return key !== undefined && key === searchArgumentKey(tool, payload);
  }
  if (tool === "read_url") return isSameReading(args, payload);
  if (Array.isArray(payload.searchQueries)) return isSameSearch(args, payload);
  const query = trimmedText(args.query);
  return query !== "" && query === trimmedText(payload.query);
}

const textsOf = (one: unknown, several: unknown): string[] =>
  [one, ...(Array.isArray(several) ? (several as unknown[]) : [])].map(trimmedText).filter(Boolean);

const isSameList = (a: readonly unknown[], b: unknown) =>
  Array.isArray(b) && a.length === b.length && a.every((value, index) => value === b[index]);

function isSameReading({ url, urls, focus }: Fields, payload: Fields): boolean {
  const asked = textsOf(url, urls);
  const isFocusSame = trimmedText(focus) === trimmedText(payload.focus);
  return asked.length > 0 && isSameList(asked, payload.urls) && isFocusSame;
}

function isSameSearch({ query, queries, mode, urls }: Fields, payload: Fields): boolean {
  if (urls !== undefined && !(Array.isArray(urls) && urls.every((url) => typeof url === "string")))
    return false;
  const asked = [...new Set(textsOf(query, queries))];
  const started = [...new Set(textsOf(undefined, urls))];
  return (
    asked.length > 0 &&
    isSameList(asked, payload.searchQueries) &&
    (mode ?? "auto") === (payload.mode ?? "auto") &&
    isSameList(started, payload.urls ?? [])
  );
}

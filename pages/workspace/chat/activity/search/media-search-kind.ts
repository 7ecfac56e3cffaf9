import { ownToolServers } from "@zundra/protocol/tool-names";
import { parseToolCall, shortToolName, splitToolName } from "../../../facts/tools/tool-call.ts";
import type { CardItem } from "../card-call.ts";

const kinds = new Map([
  ["search_video", "video"],
  ["search_audio", "audio"],
] as const);

/** What a search of ours looks for, films or music; others of the same name answer otherwise. */
export function mediaSearchKind(item: CardItem): "video" | "audio" | undefined {
  const { rawName, rawServer } = parseToolCall(item);
  const server = rawServer || splitToolName(rawName).server;
  const isOurs = server === "" || ownToolServers.includes(server);
  return isOurs ? kinds.get(shortToolName(rawName) as "search_video") : undefined;
}

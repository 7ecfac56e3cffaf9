import { legacyZundra } from "./engine-identity.ts";

/** Names under which agents see our own tool server, the current one first. */
export const ownToolServers: readonly string[] = [
  "zundra_tools",
  "zundra_media",
  legacyZundra.mediaTool,
];

const ownServerPrefix = new RegExp(`^mcp__?(?:${ownToolServers.join("|")})__?(?=[A-Za-z])`);

/**
 * "mcp__zundra_tools__web_search" is "web_search"; tools of other servers keep their whole name.
 */
export function bareToolName(name: string): string {
  return name.replace(ownServerPrefix, "");
}

/** Tools with which one chat reads and writes to another. */
export const peerSessionToolNames: readonly string[] = [
  "list_peer_sessions",
  "read_peer_chat",
  "send_message_to_chat",
  "wait_for_chats",
];

export function isPeerToolName(bareName: string): boolean {
  return peerSessionToolNames.includes(bareName);
}

/** What our tool server and the engines call a web search. */
export const zundraSearchTools: ReadonlySet<string> = new Set([
  "search_web",
  "web_search",
  "google_search",
]);

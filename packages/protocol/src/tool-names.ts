import { legacyZundra } from "./engine-identity.ts";

/** Names under which agents see our own tool server, the current one first. */
export const ownToolServers: readonly string[] = [
  "zundra_tools",
  "zundra_media",
  legacyZundra.mediaTool,
];

/**
 * The form of a call to one of our own tools: its server, and the tool. Another server's name may
 * begin like ours: "mcp__zundra_tools__x__send" is the tool "send" of the server "zundra_tools__x".
 */
export const ownToolCallForm = `^mcp__?(${ownToolServers.join("|")})__?(?!.*__)([A-Za-z].*)$`;
const ownToolCall = new RegExp(ownToolCallForm);

/** "mcp__zundra_tools__web_search" is "web_search"; nothing for tools of other servers. */
export function ownToolName(name: string): string | undefined {
  return ownToolCall.exec(name)?.[2];
}

/** The same, where tools of other servers keep their whole name. */
export function bareToolName(name: string): string {
  return ownToolName(name) ?? name;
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

/** Tools that work in the tabs of the program's own browser. */
const browserToolNames: readonly string[] = [
  "browser_open",
  "browser_snapshot",
  "browser_act",
  "browser_upload",
  "browser_handover",
];

export function isBrowserToolName(bareName: string): boolean {
  return browserToolNames.includes(bareName);
}

/** Tools that work in the windows of other programs on this computer. */
const computerToolNames: readonly string[] = [
  "computer_windows",
  "computer_snapshot",
  "computer_act",
  "computer_handover",
];

export function isComputerToolName(bareName: string): boolean {
  return computerToolNames.includes(bareName);
}

/** Tools whose work the user can watch in a window. */
export const isWindowTool = (bareName: string): boolean =>
  isBrowserToolName(bareName) || isComputerToolName(bareName);

/** Tools that have a model look at files and media, and answer questions about them. */
export const UNDERSTANDING_TOOLS: readonly string[] = [
  "inspect_images",
  "inspect_audio",
  "inspect_video",
  "read_document",
];

/** What our tool server and the engines call a web search. */
export const zundraSearchTools: ReadonlySet<string> = new Set([
  "search_web",
  "web_search",
  "google_search",
]);

/** Our own tools whose results are records, by their bare names. */
export const zundraStructuredResultTools: ReadonlySet<string> = new Set([
  ...peerSessionToolNames,
  ...browserToolNames,
  ...computerToolNames,
  ...UNDERSTANDING_TOOLS,
  "web_search",
  "read_url",
  "read_images",
  "search_images",
  "search_video",
  "search_audio",
  "search_places",
  "render_chart",
  "render_dashboard",
  "generate_podcast",
  "generate_image",
  "edit_image",
  "google_workspace",
  "schedule_task",
]);

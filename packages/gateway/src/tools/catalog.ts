import type { ToolDefinition } from "./definition.ts";
import { chartTools, googleWorkspace, imageTools, peerTools, podcastTool } from "./making-tools.ts";
import {
  readImages,
  readUrl,
  searchAudio,
  searchImages,
  searchPlaces,
  searchVideo,
  understandingTools,
  webSearch,
} from "./search-tools.ts";

export { UNDERSTANDING_TOOLS } from "@zundra/protocol/tool-names";
export { MAX_WEB_SEARCH_QUERIES } from "./search-tools.ts";
export type { ToolDefinition } from "./definition.ts";

/** A service that brings the tools through which it is called. */
interface WithTools {
  tools: readonly ToolDefinition[];
}

/** What decides which tools there are. A service that isn't there has none. */
export interface CatalogOptions {
  getCapabilities?: (() => Readonly<Record<string, unknown>>) | undefined;
  getKey?: (() => string | null | undefined) | undefined;
  isGoogleSubscriptionAvailable?: (() => boolean) | undefined;
  getGoogleAccessToken?: unknown;
  peers?: unknown;
  schedules?: WithTools | undefined;
  browser?: WithTools | undefined;
  computer?: WithTools | undefined;
}

/** The program's own tools, as they are now. */
export function buildToolCatalog(options: CatalogOptions): ToolDefinition[] {
  const isOn = (name: string) => options.getCapabilities?.()[name] !== false;
  const hasGoogle = Boolean(options.getKey?.() || options.isGoogleSubscriptionAvailable?.());
  // Agents have a search of their own, so one that could only refuse would cost them a step.
  const canSearch = hasGoogle && isOn("googleSearch");
  return [
    ...(canSearch ? [webSearch] : []),
    readUrl,
    searchImages,
    searchVideo,
    searchAudio,
    ...(hasGoogle ? [searchPlaces] : []),
    readImages,
    ...understandingTools,
    ...(isOn("chartRendering") ? chartTools : []),
    podcastTool,
    ...(isOn("imageGeneration") ? imageTools : []),
    ...(options.getGoogleAccessToken ? [googleWorkspace] : []),
    ...(options.peers ? peerTools : []),
    ...(options.schedules?.tools ?? []),
    ...(options.browser?.tools ?? []),
    ...(options.computer?.tools ?? []),
  ];
}

/** What agents are told of the tools. */
export function toolTransportCatalog(catalog: readonly ToolDefinition[]) {
  return catalog.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
}

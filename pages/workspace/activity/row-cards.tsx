import type { ReactElement } from "react";
import { ownToolServers } from "@zundra/protocol/tool-names";
import { parseToolCall, shortToolName, splitToolName } from "../tools/tool-call.ts";
import type { CardItem } from "./card-call.ts";
import { isPageReading, isWebSearch } from "./media/media-result.ts";
import { ImageSearchRow, isImageSearch } from "./search/image-search-row.tsx";
import { MediaSearchRow } from "./search/media-search-row.tsx";
import { isPlacesSearch } from "./search/search-queries.ts";
import { WebSearchRow } from "./search/web-search-row.tsx";
import { ReadSourcesRow } from "./sources/read-sources-row.tsx";
import { isUnderstanding, UnderstandingRow } from "./sources/understanding-row.tsx";
import type { ToolRowProps } from "./tool-row.tsx";

interface RowCard {
  fits: (item: CardItem) => boolean;
  draw: (props: ToolRowProps) => ReactElement;
}

/** Whether a call goes to a tool of ours; others of the same name answer otherwise. */
function isOwnTool(item: CardItem, name: string): boolean {
  const { rawName, rawServer } = parseToolCall(item);
  const server = rawServer || splitToolName(rawName).server;
  const isOurs = server === "" || ownToolServers.includes(server);
  return isOurs && shortToolName(rawName) === name;
}

/** Calls whose row itself tells more than that of others: the first that fits. */
const rowCards: readonly RowCard[] = [
  { fits: isPageReading, draw: (props) => <ReadSourcesRow {...props} /> },
  {
    fits: (item) => isWebSearch(item) || isPlacesSearch(item),
    draw: (props) => <WebSearchRow {...props} />,
  },
  { fits: isUnderstanding, draw: (props) => <UnderstandingRow {...props} /> },
  { fits: isImageSearch, draw: (props) => <ImageSearchRow {...props} /> },
  {
    fits: (item) => isOwnTool(item, "search_video"),
    draw: (props) => <MediaSearchRow kind="video" {...props} />,
  },
  {
    fits: (item) => isOwnTool(item, "search_audio"),
    draw: (props) => <MediaSearchRow kind="audio" {...props} />,
  },
];

export const drawRowCard = (props: ToolRowProps): ReactElement | undefined =>
  rowCards.find(({ fits }) => fits(props.item))?.draw(props);

import type { ReactElement } from "react";
import type { CardItem } from "./card-call.ts";
import { isPageReading, isWebSearch } from "./media/media-result.ts";
import { ImageSearchRow, isImageSearch } from "./search/image-search-row.tsx";
import { mediaSearchKind } from "./search/media-search-kind.ts";
import { MediaSearchRow } from "./search/media-search-row.tsx";
import { isPlacesSearch } from "./search/search-queries.ts";
import { WebSearchRow } from "./search/web-search-row.tsx";
import { ReadSourcesRow } from "./sources/read-sources-row.tsx";
import { isUnderstanding, UnderstandingRow } from "./sources/understanding-row.tsx";
import type { ToolRowProps } from "./tool-row-props.ts";

interface RowCard {
  fits: (item: CardItem) => boolean;
  draw: (props: ToolRowProps) => ReactElement;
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
    fits: (item) => mediaSearchKind(item) !== undefined,
    draw: (props) => <MediaSearchRow {...props} />,
  },
];

export const drawRowCard = (props: ToolRowProps): ReactElement | undefined =>
  rowCards.find(({ fits }) => fits(props.item))?.draw(props);

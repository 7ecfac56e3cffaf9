import type { ReactElement } from "react";
import type { CardItem } from "./card-call.ts";
import type { ToolRowProps } from "./tool-row.tsx";

interface RowCard {
  fits: (item: CardItem) => boolean;
  draw: (props: ToolRowProps) => ReactElement;
}

/** Calls whose row itself tells more than that of others: the first that fits. */
const rowCards: readonly RowCard[] = [];

export const drawRowCard = (props: ToolRowProps): ReactElement | undefined =>
  rowCards.find(({ fits }) => fits(props.item))?.draw(props);

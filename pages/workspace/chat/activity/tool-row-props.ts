import type { CardItem, CardPlace } from "./card-call.ts";

export interface ToolRowProps extends CardPlace {
  item: CardItem;
}

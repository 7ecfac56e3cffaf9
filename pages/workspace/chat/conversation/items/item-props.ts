import type { ShownItem } from "../turn/turn-items.ts";

export interface ItemProps {
  item: ShownItem;
  /** A message that is no answer, but a note on the way. */
  isNote?: boolean | undefined;
  hasLaterStep?: boolean | undefined;
  /** It stands in the log, and not on its own. */
  inLog?: boolean | undefined;
}

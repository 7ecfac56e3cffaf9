import type { ShownItem } from "../turn/turn-items.ts";
import type { MessageEditing } from "./message-editing.ts";

export interface UserMessageProps {
  item: ShownItem;
  turnId: string;
  /** Its place among the messages of the turn. */
  index: number;
  sentAt: string | undefined;
  /** How many files its turn and those after it changed. */
  changedFiles: number;
  editing: MessageEditing;
  isEdited: boolean;
}

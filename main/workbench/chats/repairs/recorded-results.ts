import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { TurnItem } from "@zundra/protocol/records/turn";

/** What the engine runtime and the extensions can still tell of tool calls in stored turns. */
export interface RecordedResults {
  /** Gives searches that were saved without their result that result back; how many there were. */
  recoverZundraSearchResults(root: string, chat: ChatRecord): number;
  /** Gives the item itself, or a copy that names the skill that was read. */
  describeRecordedZundraSkillRead(item: TurnItem, root: string, chatId: string): TurnItem;
  /** Gives the item itself, or a copy that tells that the engine read output of its own. */
  describeRecordedZundraToolOutput(item: TurnItem, root: string, chatId: string): TurnItem;
  /** The mark of the failure, when a message is none but the engine's way to report one. */
  zundraResponseError(text: string): string | undefined;
}

export const nothingRecorded: RecordedResults = {
  recoverZundraSearchResults: () => 0,
  describeRecordedZundraSkillRead: (item) => item,
  describeRecordedZundraToolOutput: (item) => item,
  zundraResponseError: () => undefined,
};

import type { AskedChannel } from "@zundra/protocol/page-api/types";

/**
 * What pages can't ask yet, group by group. Its members are missing in the page's `zundra`, so that
 * nothing leads to them. Whoever adds a handler takes its channel out of here: every other channel
 * must have exactly one, or the program doesn't start.
 */
export const channelsToCome = [
  // shares
  "chats:share-options",
  "chats:share-publish",
] as const satisfies readonly AskedChannel[];

export type ChannelToCome = (typeof channelsToCome)[number];

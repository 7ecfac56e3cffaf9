import type { TurnSubmission } from "@zundra/protocol/session";
import { sendBrowserFile, type TransferClient } from "./send-browser-file.ts";

/** Brings the files that a message names, and that were attached offline, to the service. */
export async function uploadStaged(
  client: TransferClient,
  chatId: string,
  { attachmentIds }: TurnSubmission,
): Promise<void> {
  const cache = await client.cache;
  for (const id of attachmentIds) {
    const staged = await cache.stagedAttachment(id);
    if (staged?.chatId !== chatId) continue;
    await sendBrowserFile(client, staged);
    await cache.removeStagedAttachment(id);
  }
}

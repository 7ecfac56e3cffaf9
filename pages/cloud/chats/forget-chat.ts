import type { WorkspaceSessionClient } from "../session/session-client.ts";

/** Drops what this computer keeps of a chat that is gone. */
export async function forgetChat(client: WorkspaceSessionClient, chatId: string): Promise<void> {
  client.stream.unwatch(chatId);
  client.documents.evictLive(chatId);
  await (await client.cache).removeSession(chatId);
}

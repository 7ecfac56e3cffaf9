import type { SessionDocument } from "@zundra/protocol/session";
import type { CachedSummary } from "../cache/workspace-cache.ts";

/** The chats of the account: the newest that is known of each. */
export interface SessionDocuments {
  /** From memory, cache or service, in this order; its events are followed from now on. */
  get(chatId: string): Promise<SessionDocument>;
  /** What the service has now; without a network what is known here. */
  inspect(chatId: string): Promise<SessionDocument>;
  refreshDocument(chatId: string): Promise<SessionDocument>;
  summaries(): Promise<CachedSummary[]>;
  /** Forgets a chat in memory; the cache keeps it. */
  evictLive(chatId: string): void;
  /** Binds a chat to a project, here alone. */
  adoptProject(
    chatId: string,
    project: { id: string; cwd: string; createdAt: string },
  ): Promise<void>;
}

import type { DevicePresence } from "@zundra/protocol/session";

/** The socket on which the service tells what happens in the chats that are watched. */
export interface SessionStream {
  watch(chatId: string): Promise<void>;
  unwatch(chatId: string): void;
  reportPresence(presence: DevicePresence): void;
  /** Tells the account's other pages that a notice has been seen. */
  dismissAttention(chatId: string, requestId?: string): void;
}

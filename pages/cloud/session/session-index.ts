/** Keeps the cached list of chats as the service has it. */
export interface SessionIndex {
  refreshIndex(): Promise<void>;
}

import type { Workbench } from "./workbench.ts";

/** Who works on a chat on this computer, and how the chat is called there. */
export interface ChatPlace {
  workbench: Pick<Workbench, "store" | "chats" | "files" | "tasks">;
  chatId: string;
}

/** Finds the program's own chats, and those of the cloud that are worked on here. */
export type FindChat = (chatId: string) => Promise<ChatPlace>;

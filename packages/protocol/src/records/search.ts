import * as z from "zod/mini";
import { chatAgentSchema, scopeSchema } from "./choices.ts";
import { record, time } from "./record.ts";

const searchResultSchema = record({
  id: z.string(),
  kind: z.enum(["chat", "message", "attachment", "project"]),
  chatId: z.optional(z.string()),
  chatTitle: z.optional(z.string()),
  projectId: z.optional(z.string()),
  turnId: z.optional(z.string()),
  title: z.string(),
  snippet: z.string(),
  role: z.optional(z.enum(["user", "assistant"])),
  cwd: z.optional(z.string()),
  scope: z.optional(scopeSchema),
  agent: z.optional(chatAgentSchema),
  archived: z.optional(z.boolean()),
  updatedAt: time,
});
export type SearchResult = z.infer<typeof searchResultSchema>;

/** One page of what a search found in chats, files and projects. */
export const searchReplySchema = record({
  results: z.array(searchResultSchema),
  total: z.number(),
  /** How many of each kind match, whichever kind was asked for. */
  counts: record({
    chat: z.number(),
    message: z.number(),
    attachment: z.number(),
    project: z.number(),
  }),
  /** Chats that could not be read. */
  incomplete: z.number(),
});
export type SearchReply = z.infer<typeof searchReplySchema>;

export interface SearchOptions {
  /** "chats": chats and their messages. */
  kind?: "chat" | "message" | "chats" | "attachment" | "project";
  agent?: string;
  includeArchived?: boolean;
  limit?: number;
  offset?: number;
}

import * as z from "zod/mini";
import { sessionFields } from "./chat.ts";
import { record } from "./record.ts";
import { turnRecordSchema } from "./turn.ts";

/** A file as it is stored: the SHA-256 of its content, and its permission bits. */
const storedFileSchema = record({ hash: z.string(), mode: z.optional(z.number()) });
export type StoredFile = z.infer<typeof storedFileSchema>;

const exchangedFileSchema = record({
  path: z.string(),
  /** What stood there before the step, and since; null for no file. */
  before: z.nullable(storedFileSchema),
  after: z.nullable(storedFileSchema),
});
export type ExchangedFile = z.infer<typeof exchangedFileSchema>;

/** What a step back has taken from a chat, or what taking it back has: `chat.back-<id>.json`. */
const backRecordSchema = record({
  turns: z.array(turnRecordSchema),
  /** The turns that took their place at once. What these did to files is among `files`. */
  broughtTurns: z.array(z.string()),
  /** What the agents knew of the chat by then. They need these sessions again. */
  session: record(sessionFields),
  files: z.array(exchangedFileSchema),
});
export type BackRecord = z.infer<typeof backRecordSchema>;

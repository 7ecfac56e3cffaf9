import * as z from "zod/mini";
import { record } from "./record.ts";

/** A public link to a chat, or to one thing that it made. */
export const shareRecordSchema = record({
  id: z.string(),
  /** "c" a conversation, "a" an artifact. */
  kind: z.enum(["a", "c"]),
  url: z.string(),
  views: z.optional(z.number()),
  /** Has a password. */
  protected: z.optional(z.boolean()),
  allowFork: z.optional(z.boolean()),
  /** Milliseconds since 1970. */
  expiresAt: z.optional(z.nullable(z.number())),
  turnIds: z.optional(z.array(z.string())),
  assetIds: z.optional(z.array(z.string())),
  /** Grows with every change of the link. */
  generation: z.optional(z.number()),
});
export type ShareRecord = z.infer<typeof shareRecordSchema>;

export const shareOptionsSchema = record({
  turns: z.array(
    record({
      id: z.string(),
      label: z.string(),
      /** May hold a password or a key. */
      secret: z.boolean(),
    }),
  ),
  assets: z.array(
    record({
      id: z.string(),
      turnId: z.string(),
      source: z.enum(["uploaded", "generated"]),
      name: z.string(),
      mime: z.string(),
      interactive: z.boolean(),
    }),
  ),
  shares: z.array(shareRecordSchema),
});
export type ShareOptions = z.infer<typeof shareOptionsSchema>;

/** What is to be public, and how. */
export interface ShareSettings {
  kind: "a" | "c";
  turnIds?: string[];
  assetIds?: string[];
  /** Cover what may be secret. */
  redact?: boolean;
  allowFork?: boolean;
  expiresAt?: number | null;
  password?: string;
  removePassword?: boolean;
  expectedGeneration?: number;
}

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

const ids = z.optional(z.array(z.string()));
const flag = z.optional(z.boolean());

/** What is to be public, and how. Nothing else goes out with it. */
export const shareSettingsSchema = z.object({
  kind: z.enum(["a", "c"]),
  turnIds: ids,
  assetIds: ids,
  /** Cover what may be secret. */
  redact: flag,
  allowFork: flag,
  expiresAt: z.optional(z.nullable(z.number())),
  password: z.optional(z.string()),
  removePassword: flag,
  expectedGeneration: z.optional(z.number()),
});
export type ShareSettings = z.infer<typeof shareSettingsSchema>;

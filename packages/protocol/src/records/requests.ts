import * as z from "zod/mini";
import { record } from "./record.ts";

/** An approval or a question that waits for the user. */
export const pendingRequestSchema = record({
  id: z.string(),
  chatId: z.string(),
  turnId: z.optional(z.string()),
  /** What is asked, such as "item/tool/requestUserInput". */
  method: z.string(),
  params: z.record(z.string(), z.unknown()),
  agent: z.optional(z.string()),
  rpcSource: z.optional(z.enum(["zundra", "codex"])),
  transport: z.optional(z.string()),
});
export type PendingRequest = z.infer<typeof pendingRequestSchema>;

import * as z from "zod/mini";
import { deedKindSchema, peerOrderSchema } from "./deeds.ts";
import { record } from "./record.ts";

/** An approval or a question that waits for the user. */
export const pendingRequestSchema = record({
  id: z.string(),
  chatId: z.string(),
  turnId: z.optional(z.string()),
  /** What is asked, such as "item/tool/requestUserInput". */
  method: z.string(),
  /** As the agent tells it. A `reason` in it is the agent's own, never the program's word. */
  params: z.record(z.string(), z.unknown()),
  /** What the program says that the agent wants to do; missing for mere questions. */
  deed: z.optional(deedKindSchema),
  /** Of "writeToChat". */
  peer: z.optional(peerOrderSchema),
  agent: z.optional(z.string()),
  rpcSource: z.optional(z.enum(["zundra", "codex"])),
  transport: z.optional(z.string()),
});
export type PendingRequest = z.infer<typeof pendingRequestSchema>;

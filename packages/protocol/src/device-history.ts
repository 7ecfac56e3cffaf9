import * as z from "zod/mini";
import { executionModeSchema, permissionSchema } from "./records/choices.ts";
import { agentIdSchema, effortSchema, sha256HexSchema, timestampSchema } from "./schemas.ts";

const who = { agent: agentIdSchema, model: z.string(), effort: effortSchema };

/**
 * What was said in a chat of this device, on its way into the account's workspace. The order of the fields is part of
 * the format: by the digest of its text, an unchanged chat is known.
 */
export const deviceHistory = z.strictObject({
  version: z.literal(1),
  source: sha256HexSchema,
  title: z.string(),
  createdAt: timestampSchema,
  ...who,
  permission: permissionSchema,
  executionMode: z.optional(executionModeSchema),
  turns: z.array(
    z.strictObject({
      status: z.enum(["completed", "failed", "interrupted"]),
      startedAt: timestampSchema,
      completedAt: z.optional(timestampSchema),
      ...who,
      messages: z
        .array(z.strictObject({ type: z.enum(["userMessage", "agentMessage"]), text: z.string() }))
        .check(z.minLength(1)),
    }),
  ),
});
export type DeviceHistory = z.infer<typeof deviceHistory>;

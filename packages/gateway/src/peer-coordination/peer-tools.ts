import * as z from "zod/mini";
import { boundedText } from "@zundra/protocol/schemas";
import { PeerError } from "./peer-error.ts";

const chatId = boundedText(192, 1);

/** The arguments of the tools with which one chat reads and writes to others. */
export const peerToolSchemas = {
  list_peer_sessions: z.object({ query: z.optional(boundedText(1000)) }),
  read_peer_chat: z.object({ chatId }),
  send_message_to_chat: z.object({
    chatId,
    message: boundedText(20_000, 1),
    /**
     * "steer" puts the note into the running turn, "interrupt" only ends that turn. Without either the note
     * waits for the end of a step.
     */
    delivery: z.optional(z.enum(["steer", "interrupt"])),
    wake: z.optional(z.boolean()),
  }),
  wait_for_chats: z.object({
    chatIds: z.array(chatId).check(z.minLength(1), z.maxLength(20)),
    timeoutSeconds: z._default(z.number().check(z.gte(0), z.lte(3600)), 600),
  }),
};

export type PeerToolArguments<Tool extends keyof typeof peerToolSchemas> = z.output<
  (typeof peerToolSchemas)[Tool]
>;

export function readArguments<Schema extends z.ZodMiniType>(
  schema: Schema,
  args: unknown,
): z.output<Schema> {
  const parsed = schema.safeParse(args);
  if (!parsed.success) throw new PeerError(400, "peer_invalid_arguments");
  return parsed.data;
}

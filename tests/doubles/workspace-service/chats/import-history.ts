import {
  agentIdSchema,
  effortSchema,
  sha256HexSchema,
  timestampSchema,
} from "@zundra/protocol/schemas";
import { executionModeSchema, permissionSchema } from "@zundra/protocol/records/choices";
import * as z from "zod/mini";
import { sha256 } from "../files/blob-store.ts";
import { route } from "../transport/route.ts";

const text = z.string();
const who = { agent: agentIdSchema, model: text, effort: effortSchema };
const history = z.strictObject({
  version: z.literal(1),
  source: sha256HexSchema,
  title: text,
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
        .array(z.strictObject({ type: z.enum(["userMessage", "agentMessage"]), text }))
        .check(z.minLength(1)),
    }),
  ),
});

/** A chat of a device becomes one of the cloud's. The same content is the same chat. */
export const historyRoute = route(
  "POST /v1/workspace/import-history",
  { body: history },
  ({ account, body }) => {
    const { version: _, source, turns, createdAt: __, ...summary } = body;
    const id = `history_${sha256(Buffer.from(JSON.stringify({ source, turns }))).slice(0, 32)}`;
    if (account.chats.list.find(id)) return { id };
    const told = turns.map(({ messages, ...turn }, index) => {
      const items = messages.map((message, place) => ({ id: `item-${place}`, ...message }));
      return { ...turn, id: `turn-${index}`, items };
    });
    account.chats.add({ ...summary, id, turns: told });
    return { id };
  },
);

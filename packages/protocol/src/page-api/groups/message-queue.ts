import * as z from "zod/mini";
import { type QueueInput, queuedMessageSchema, queueStateSchema } from "../../records/queue.ts";
import { chatId, id, input, nothing } from "../arguments.ts";
import { call } from "../members.ts";

const messageId = { messageId: id };

/** Messages that wait until their chat is free. */
export const messageQueue = {
  state: call("queue:state", [chatId], queueStateSchema),
  add: call("queue:add", [{ input: input<QueueInput>() }], queuedMessageSchema),
  edit: call(
    "queue:edit",
    [messageId, { input: input<Pick<QueueInput, "text" | "attachments">>() }],
    queuedMessageSchema,
  ),
  remove: call("queue:remove", [messageId], nothing),
  pause: call("queue:pause", [chatId], nothing),
  resume: call("queue:resume", [chatId], nothing),
  reorder: call("queue:reorder", [chatId, messageId, { index: z.number() }], queueStateSchema),
  /** Sends the message into the running turn. */
  steer: call("queue:steer", [chatId, messageId], nothing),
  /** Stops the running turn and sends the message. */
  interrupt: call("queue:interrupt", [chatId, messageId], nothing),
};

import { checkMessageId } from "../workbench/turns/message.ts";
import type { Workbench } from "../workbench/workbench.ts";
import type { HandlersOf } from "./handlers.ts";

export function queueOperations({
  chats,
  queue,
  steering,
}: Pick<Workbench, "chats" | "queue" | "steering">): HandlersOf<"messageQueue"> {
  /** Throws where the chat is not there. */
  const known = (chatId: string) => chats.summary(chatId).id;

  return {
    "queue:state": (_page, chatId) => queue.state(known(chatId)),
    "queue:add"(_page, { chatId, clientMessageId, text, attachments, displayText }) {
      if (clientMessageId !== undefined) checkMessageId(clientMessageId);
      const message = { clientMessageId, text, attachments, displayText };
      return queue.enqueueForDelivery({ chatId: known(chatId), ...message });
    },
    "queue:edit": (_page, messageId, input) => queue.edit(messageId, input),
    "queue:remove": (_page, messageId) => queue.remove(messageId),
    "queue:pause": (_page, chatId) => queue.pause(chatId),
    "queue:resume": (_page, chatId) => queue.resume(known(chatId)),
    "queue:reorder": (_page, chatId, messageId, index) =>
      queue.reorder(known(chatId), messageId, index),
    "queue:steer": (_page, chatId, messageId) => steering.steerQueued(chatId, messageId),
    "queue:interrupt": (_page, chatId, messageId) => steering.interruptQueued(chatId, messageId),
  };
}

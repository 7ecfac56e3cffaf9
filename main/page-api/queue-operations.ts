import type { Workbench } from "../workbench/workbench.ts";
import type { HandlersOf } from "./handlers.ts";

export function queueOperations({
  queue,
  steering,
}: Pick<Workbench, "queue" | "steering">): HandlersOf<"messageQueue"> {
  return {
    "queue:state": (_page, chatId) => queue.state(chatId),
    "queue:add": (_page, input) => queue.enqueue(input),
    "queue:edit": (_page, messageId, input) => queue.edit(messageId, input),
    "queue:remove": (_page, messageId) => queue.remove(messageId),
    "queue:pause": (_page, chatId) => queue.pause(chatId),
    "queue:resume": (_page, chatId) => queue.resume(chatId),
    "queue:reorder": (_page, chatId, messageId, index) => queue.reorder(chatId, messageId, index),
    "queue:steer": (_page, chatId, messageId) => steering.steerQueued(chatId, messageId),
    "queue:interrupt": (_page, chatId, messageId) => steering.interruptQueued(chatId, messageId),
  };
}

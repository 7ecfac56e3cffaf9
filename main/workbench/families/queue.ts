import { ChatQueue } from "../chats/chat-queue.ts";
import type { Family } from "./family.ts";

export const queueFamily: Family<"queue"> = {
  make: {
    queue: ({ options, turns, scheduledRuns }) =>
      new ChatQueue({
        root: options.root,
        isBusy: turns.isBusy,
        async send(item) {
          const { chatId, text, attachments, displayText, id: queueId, schedule } = item;
          const { turn } = schedule
            ? await scheduledRuns.sendQueued(item, schedule)
            : await turns.send(chatId, { text, attachments, displayText, queueId });
          return { turnId: turn.id };
        },
        onProblem: options.onProblem,
      }),
  },
  join({ queue, scheduledRuns, turns, chats, ending, emit }) {
    queue.on("changed", (state) => emit({ type: "queue-updated", chatId: state.chatId, state }));
    queue.on("changed", scheduledRuns.queueChanged);
    queue.on("problem", (problem) => emit({ type: "queue-problem", ...problem }));
    turns.onEnded(({ chat, turn, status }) => {
      queue.onTurnCompleted({ chatId: chat.id, turnId: turn.id, status, queueId: turn.queueId });
    });
    turns.onIdle((chatId) => queue.onChatIdle(chatId));
    chats.addCompanion({
      isUsed: (chatId) => queue.state(chatId).items.length > 0,
      forget: (chatId) => queue.forget(chatId),
    });
    ending.add({
      hold() {
        try {
          queue.suspend();
        } catch {
          emit({ type: "queue-problem" });
        }
      },
    });
  },
};

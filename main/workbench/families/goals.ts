import { GoalRunner } from "../automation/goal-runner.ts";
import { Goals } from "../automation/goals.ts";
import { isNativeAgent } from "../contracts/chat-routing.ts";
import type { Family } from "./family.ts";

export const goalFamily: Family<"goals" | "goalRunner"> = {
  make: {
    goalRunner: ({ options: { root, clock, onProblem }, turns }) =>
      new GoalRunner({
        root,
        isBusy: turns.isBusy,
        sendContinuation: (chatId, text, displayText) =>
          turns.send(chatId, { text, displayText, workflowKind: "goal" }),
        onProblem,
        clock,
      }),
    goals: ({ options: { onProblem }, goalRunner, turns, reports, steering }) =>
      new Goals({
        runner: goalRunner,
        turns,
        reports,
        interrupt: (chatId) => steering.interrupt(chatId),
        onProblem,
      }),
  },
  join({ goalRunner, goals, turns, chats, store, ending, emit }) {
    goalRunner.on("changed", (change) => emit({ type: "goal-updated", ...change }));
    turns.onEnded(goals.turnEnded);
    turns.onIdle((chatId) => goalRunner.onChatIdle(chatId));
    chats.addCompanion({ forget: (chatId) => void goalRunner.deleteChat(chatId) });
    const isPaidByKey = (chatId: string) => !isNativeAgent(store.summary(chatId) ?? {});
    ending.add({
      hold: () => goalRunner.suspend(),
      holdInference: () => goalRunner.pauseBetweenTurns(isPaidByKey),
      resume: () => goalRunner.unsuspend(),
    });
  },
};

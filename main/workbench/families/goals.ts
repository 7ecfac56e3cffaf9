import { GoalRunner } from "../automation/goal-runner.ts";
import { Goals } from "../automation/goals.ts";
import type { Family } from "./family.ts";

export const goalFamily: Family<"goals" | "goalRunner"> = {
  make: {
    goalRunner: ({ options: { root, clock }, turns }) =>
      new GoalRunner({
        root,
        isBusy: (chatId) => turns.isBusy(chatId),
        sendContinuation: (chatId, text, displayText) =>
          turns.send(chatId, { text, displayText, workflowKind: "goal" }),
        clock,
      }),
    goals: ({ goalRunner, turns, reports }) => new Goals({ runner: goalRunner, turns, reports }),
  },
  join({ options, goalRunner, goals, turns, chats, ending, emit }) {
    goalRunner.on("changed", (change) => emit({ type: "goal-updated", ...change }));
    goalRunner.on("problem", (message) => options.onProblem(new Error(message)));
    turns.onEnded(goals.turnEnded);
    chats.addCompanion({ forget: (chatId) => void goalRunner.deleteChat(chatId) });
    ending.add({ hold: () => goalRunner.suspend(), resume: () => goalRunner.unsuspend() });
  },
};

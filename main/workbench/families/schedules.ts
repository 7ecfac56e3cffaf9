import { ScheduleManager } from "../automation/schedule-manager.ts";
import { ScheduledRuns } from "../automation/scheduled-runs.ts";
import type { Family } from "./family.ts";

export const scheduleFamily: Family<"schedules" | "scheduledRuns"> = {
  make: {
    schedules: ({ options: { root, clock, onProblem }, scheduledRuns }) =>
      new ScheduleManager({ root, dispatch: scheduledRuns.dispatch, onProblem, clock }),
    scheduledRuns: (all) =>
      new ScheduledRuns({
        turns: all.turns,
        store: all.store,
        selections: all.selections,
        queue: () => all.queue,
        schedules: () => all.schedules,
      }),
  },
  join({ schedules, scheduledRuns, turns, chats, ending, emit }) {
    schedules.on("changed", (tasks) => emit({ type: "schedules-updated", tasks }));
    schedules.on("problem", (message) => emit({ type: "schedule-problem", message }));
    turns.onEnded(scheduledRuns.turnEnded);
    chats.addCompanion({
      isUsed: (chatId) => schedules.list(chatId).length > 0,
      forget: (chatId) => schedules.deleteForChat(chatId),
    });
    ending.add({ hold: () => schedules.stop(), resume: () => schedules.resume() });
  },
};

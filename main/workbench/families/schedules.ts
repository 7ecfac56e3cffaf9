import { systemClock } from "@zundra/system/clock";
import { ScheduleDrafts } from "../automation/schedule-drafts.ts";
import { ScheduleManager } from "../automation/schedule-manager.ts";
import { ScheduleRequests } from "../automation/schedule-requests.ts";
import { ScheduledRuns } from "../automation/scheduled-runs.ts";
import type { Family } from "./family.ts";

type Members = "schedules" | "scheduledRuns" | "scheduleDrafts" | "scheduleRequests";

export const scheduleFamily: Family<Members> = {
  make: {
    schedules: ({ options: { root, clock, onProblem, account }, scheduledRuns, gate }) =>
      new ScheduleManager({
        root,
        dispatch: scheduledRuns.dispatch,
        isSignedIn: () => account.authorize?.() !== false,
        isHeld: () => !gate.isOpen,
        onProblem,
        clock,
      }),
    scheduledRuns: (all) =>
      new ScheduledRuns({
        turns: all.turns,
        store: all.store,
        selections: all.selections,
        queue: () => all.queue,
        schedules: () => all.schedules,
      }),
    scheduleDrafts: ({
      options,
      store,
      agents,
      gate,
      subscription,
      usageRecorder,
      schedules,
      emit,
    }) =>
      new ScheduleDrafts({
        store,
        agents,
        paying: options.paying,
        gate,
        subscription,
        usage: usageRecorder,
        isOpen: () => schedules.isOpen,
        emit,
      }),
    scheduleRequests: (all) =>
      new ScheduleRequests({
        schedules: all.schedules,
        drafts: all.scheduleDrafts,
        store: all.store,
        selections: all.selections,
        reports: all.reports,
        clock: all.options.clock ?? systemClock,
        onProblem: all.options.onProblem,
      }),
  },
  join({ schedules, scheduledRuns, scheduleDrafts, scheduleRequests, turns, chats, ending, emit }) {
    schedules.on("changed", (tasks) => emit({ type: "schedules-updated", tasks }));
    schedules.on("problem", (message) => emit({ type: "schedule-problem", message }));
    turns.onEnded(scheduledRuns.turnEnded);
    chats.addCompanion({
      isUsed: (chatId) => schedules.list(chatId).length > 0 || scheduleDrafts.isAtWork(chatId),
      forget(chatId) {
        schedules.deleteForChat(chatId);
        scheduleDrafts.forget({ chatId });
      },
    });
    ending.add({
      hold: () => schedules.stop(),
      resume: () => schedules.resume(),
      stop: () => scheduleRequests.stop(),
      stopInference: () => scheduleDrafts.stop({ isGoogle: true }),
      stopSubscription: () => scheduleDrafts.stopSubscription(),
    });
  },
};

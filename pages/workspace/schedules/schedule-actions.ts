import type { Translate } from "@zundra/localization/strings";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { scheduleRunState } from "../facts/schedules/schedule-rows.ts";
import type { MenuRow } from "../kit/menus/menu-items.ts";
import type { MenuActions } from "../kit/menus/menu-state.ts";
import type { WorkspaceController } from "../store/workspace-controller.ts";

interface ScheduleActionsOptions {
  store: Pick<WorkspaceController, "api" | "getSnapshot" | "schedules">;
  t: Translate;
  dialog: MenuActions["dialog"];
  taskId: string;
  run: () => unknown;
  edit: (id: string) => unknown;
}

const mayTryAgain = new Set(["failed", "missed", "interrupted"]);

/** What can be done with a task now. Nothing, once it is gone or its chat is no longer open. */
export function scheduleActions(options: ScheduleActionsOptions): MenuRow[] {
  const { store, t, dialog, taskId, run, edit } = options;
  const taskNow = (): ScheduledTask | undefined => {
    const { schedules, selected } = store.getSnapshot();
    return schedules.find(({ id, chatId }) => id === taskId && chatId === selected);
  };
  const whileThere = (action: (task: ScheduledTask) => unknown) => () => {
    const task = taskNow();
    return task && action(task);
  };
  const task = taskNow();
  if (!task) return [];

  const state = scheduleRunState(task);
  const isActive = state === "running" || state === "queued";
  const isPreparing = state === "preparing";
  const isSpent = task.kind === "once" && !task.enabled && state !== "paused";
  const runKey = mayTryAgain.has(state)
    ? "schedule.retry"
    : isSpent
      ? "schedule.runAgain"
      : "schedule.runNow";
  const confirmDeletion = () =>
    dialog({
      title: t("schedule.deleteTitle", { name: task.title }),
      message: t("schedule.deleteConfirm"),
      confirm: t("schedule.delete"),
      tone: "danger",
      submit: whileThere(() => store.schedules.deleteSchedule(taskId)),
    });
  return [
    {
      id: "schedule:run",
      label: t(runKey),
      icon: "play",
      disabled: isActive || isPreparing,
      action: whileThere(run),
    },
    ...(store.api?.schedules?.update
      ? [
          {
            id: "schedule:edit",
            label: t("schedule.editSchedule"),
            icon: "pencil" as const,
            disabled: isPreparing,
            action: whileThere(() => edit(taskId)),
          },
        ]
      : []),
    ...(isSpent
      ? []
      : [
          {
            id: "schedule:toggle",
            label: t(task.enabled ? "schedule.pause" : "schedule.resume"),
            icon: task.enabled ? ("pause" as const) : ("clock" as const),
            disabled: isActive,
            action: whileThere(({ enabled }) => store.schedules.toggleSchedule(taskId, !enabled)),
          },
        ]),
    { separator: true },
    {
      id: "schedule:delete",
      label: t("schedule.delete"),
      icon: "trash",
      tone: "danger",
      disabled: isActive,
      action: whileThere(confirmDeletion),
    },
  ];
}

import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { trimmedText } from "@zundra/protocol/values";
import type { ToolSchedules } from "./service/service-options.ts";
import { failure } from "./tool-answers.ts";
import type { ToolCall, ToolHandler } from "./tool-call.ts";

const actions = ["create", "list", "update", "pause", "resume", "run_now", "delete"];
const billing = "Local scheduler (no model call)";

/** Lets an agent plan work in its own chat. */
export const scheduleTask: ToolHandler = async (call) => {
  const { schedules } = call.options;
  if (!schedules) return failure("Scheduled tasks are unavailable in this session.");
  const action = trimmedText(call.args.action);
  const problem = timeZoneProblem(action, trimmedText(call.args.timezone));
  if (problem) return problem;
  if (!actions.includes(action)) {
    return failure(`Action must be one of: ${actions.join(", ")}.`);
  }
  try {
    return await act(call, schedules, action);
  } catch (error) {
    call.checkActive();
    const { message = "" } = error as { message?: string };
    return failure(message || "Could not update scheduled task.");
  }
};

/** Tasks of this computer run by its own clock. */
function timeZoneProblem(action: string, timezone: string) {
  if ((action !== "create" && action !== "update") || !timezone) return undefined;
  let resolved;
  try {
    resolved = new Intl.DateTimeFormat("en", { timeZone: timezone }).resolvedOptions().timeZone;
  } catch {
    return failure("Supply a valid IANA timezone.", { error: { code: "invalid-timezone" } });
  }
  if (resolved === new Intl.DateTimeFormat().resolvedOptions().timeZone) return undefined;
  return failure(
    "Device schedules use this device’s timezone. Use its timezone or create the task in a cloud conversation for an explicit different timezone.",
    { error: { code: "device-schedule-timezone-unavailable" } },
  );
}

async function act(call: ToolCall, schedules: ToolSchedules, action: string) {
  const { args, lease } = call;
  const { chatId, turnId } = lease.owner;
  const answer = (words: string, fields: Record<string, unknown> = {}, isError = false) =>
    call.answer(
      words,
      { source: "local", billing, action, ...fields, tasks: schedules.list(chatId) },
      isError,
    );

  if (action === "list") {
    const lines = schedules.list(chatId).map(lineFor);
    return answer(lines.join("\n") || "No scheduled tasks in this conversation.");
  }
  if (action === "create") {
    const task = await schedules.create(chatId, args, turnId);
    return answer(createdWords(task), { task });
  }
  const taskId = trimmedText(args.task_id);
  if (!taskId) {
    return failure(
      `task_id is required for action="${action}". Call schedule_task with action="list" first if needed.`,
    );
  }
  if (action === "delete") {
    if (!(await schedules.delete(chatId, taskId))) {
      return failure(`Scheduled task "${taskId}" was not found in this conversation.`);
    }
    return answer(`Deleted scheduled task ${taskId}.`, { deletedId: taskId });
  }
  const task = await changed(schedules, action, call, taskId);
  const hasFailed = action === "run_now" && task.lastStatus === "failed";
  const message = task.lastError || "The scheduled run could not start.";
  return answer(
    changedWords(task, action, hasFailed),
    { task, ...(hasFailed && { error: { code: "schedule-run-failed", message } }) },
    hasFailed,
  );
}

function changed(schedules: ToolSchedules, action: string, call: ToolCall, taskId: string) {
  const { chatId, turnId } = call.lease.owner;
  if (action === "run_now") return schedules.runNow(chatId, taskId);
  if (action === "update") return schedules.update(chatId, taskId, call.args, turnId);
  return schedules.setEnabled(chatId, taskId, action === "resume");
}

function lineFor({ id, title, scheduleText, enabled, nextRunAt, prompt }: ScheduledTask): string {
  const state = enabled ? `active, next: ${nextRunAt ?? "pending"}` : "paused";
  return `- [${id}] "${title}" (${scheduleText}) · ${state} · prompt: ${prompt}`;
}

function createdWords({ id, title, scheduleText, nextRunAt, alreadyScheduled }: ScheduledTask) {
  const what = alreadyScheduled ? "already exists" : "created";
  return `Scheduled task ${what}: "${title}" (${scheduleText}, id: ${id}, next run: ${nextRunAt ?? "pending"}). It is now live in Zundra's Scheduled tasks panel.`;
}

function changedWords(task: ScheduledTask, action: string, hasFailed: boolean): string {
  const { id, title, scheduleText, nextRunAt, lastError } = task;
  const words = `Scheduled task "${title}" (${id}) ${stateOf(task, action)} · schedule: ${scheduleText} · next run: ${nextRunAt ?? "none"}.`;
  return hasFailed ? `${words} ${lastError || "Check this task before retrying."}` : words;
}

function stateOf({ lastStatus }: ScheduledTask, action: string): string {
  if (action !== "run_now") return `${action}d`;
  if (lastStatus === "failed") return "failed to start";
  if (lastStatus === "queued") return "queued for this conversation";
  return lastStatus === "completed" ? "completed" : "running in this conversation";
}

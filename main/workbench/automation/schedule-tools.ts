import { parseScheduleText } from "@zundra/gateway/schedule-input";
import {
  hasScheduleTiming,
  normalizeScheduleArgs,
} from "@zundra/gateway/schedule-input/schedule-args";
import {
  buildStructuredScheduleSpec,
  type ScheduleSpec,
} from "@zundra/gateway/schedule-input/structured-input";
import { choice, number, object, text, texts } from "@zundra/gateway/tools/definition";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import type { ScheduledTask, StructuredScheduleInput } from "@zundra/protocol/records/schedules";
import { hiddenCredential } from "@zundra/protocol/sharing/plain-secrets";
import { trimmedText } from "@zundra/protocol/values";
import type { Clock } from "@zundra/system/clock";
import { sha256 } from "@zundra/system/sha256";
import type { ChatStore } from "../chats/chat-store.ts";
import type { ToolSchedules } from "../tools/service/service-options.ts";
import { triggerOf } from "./schedule-edits.ts";
import type { ScheduleManager } from "./schedule-manager.ts";
import { requestForScheduleTool, withoutSecrets } from "./schedule-prompts.ts";
import { bindingOf, type ScheduleRequests } from "./schedule-requests.ts";

const scheduleTool = {
  name: "schedule_task",
  description:
    "Plan work in this conversation: reminders, one later run, or recurring runs. Each run sends the prompt into this conversation while Zundra is open. Use it whenever the user wants something done later or repeatedly; timers of your own end with your process. Times are local to this device. Never choose a time that the user has not named: ask instead.",
  inputSchema: object(
    {
      action: choice("What to do.", [
        "create",
        "list",
        "update",
        "pause",
        "resume",
        "run_now",
        "delete",
      ]),
      task_id: text("The task, for everything but create and list. Call list to find it."),
      prompt: text(
        "The instruction for one run, as you would want to read it then: what to do and what to hand over, without the time.",
      ),
      user_request: text("The user's own words that ask for this, quoted exactly."),
      title: text("Its name in the list: a few words.", { maxLength: 60 }),
      kind: choice(
        "How it runs. With create, and with update when the time changes, give the whole time anew.",
        ["once", "interval", "daily", "weekdays", "weekly", "cron"],
      ),
      delay_minutes: number("once: minutes from now."),
      run_at: text("once: the local date and time, such as 2027-03-01T09:30."),
      interval_minutes: number("interval: minutes between two runs."),
      time_of_day: text("daily, weekdays, weekly: HH:MM."),
      days_of_week: texts("weekly: mon, tue, wed, thu, fri, sat, sun."),
      cron_expression: text("cron: five fields in local time."),
      timezone: text("Only to make sure: the IANA time zone that you mean."),
    },
    { required: ["action"] },
  ),
};

export interface ScheduleToolsOptions {
  schedules: ScheduleManager;
  scheduleRequests: ScheduleRequests;
  store: Pick<ChatStore, "open">;
  clock: Clock;
}

/**
 * Lets agents plan work in their own chats. What an agent writes as the prompt stays as it is. `around` is asked at
 * each call: the tools are made before all that they reach.
 */
export function scheduleTools(around: () => ScheduleToolsOptions): ToolSchedules {
  const own = (chatId: string, taskId: string): ScheduledTask => {
    const task = around().schedules.get(taskId);
    if (task?.chatId === chatId) return task;
    throw new Error(`Scheduled task "${taskId}" was not found in this conversation.`);
  };

  return {
    tools: [scheduleTool],
    list: (chatId) => around().schedules.list(chatId).map(forModel),
    async create(chatId, args, turnId) {
      const { store, scheduleRequests, clock } = around();
      const patch = normalizeScheduleArgs(args);
      const spec = readSpec(patch, clock.now());
      const chat = await store.open(chatId);
      const request = requestIn(chat, turnId, args);
      // The user may have chosen another model for what comes next.
      const { agent, model, effort } = chat.turns.find(({ id }) => id === turnId) ?? {};
      const binding = {
        agent: agent ?? chat.agent,
        model: model ?? chat.model,
        effort: effort ?? chat.effort,
        permission: chat.permission,
      };
      const task = await scheduleRequests.store(chatId, {
        spec,
        binding: bindingOf(binding),
        request: request ?? spec.prompt,
        isRequestUnknown: request === undefined,
        title: patch.title,
        key: callKey(turnId, patch),
        ready: { prompt: spec.prompt, info: { source: "agent" } },
      });
      return forModel(task);
    },
    async update(chatId, taskId, args, turnId) {
      const { schedules, store, clock } = around();
      const { prompt: before } = own(chatId, taskId);
      const { userRequest: _offered, ...patch } = withTiming(
        normalizeScheduleArgs(args),
        clock.now(),
      );
      if (patch.prompt === undefined) return forModel(schedules.update(taskId, patch));
      if (patch.prompt.includes(hiddenCredential) && !before.includes(hiddenCredential)) {
        throw new Error("This prompt holds a secret that only the user can see and change.");
      }
      const userRequest = requestIn(await store.open(chatId), turnId, args);
      const task = schedules.update(taskId, {
        ...patch,
        ...(userRequest !== undefined && { userRequest }),
        promptInfo: { source: "agent" },
      });
      return forModel(task);
    },
    setEnabled: (chatId, taskId, isEnabled) =>
      forModel(around().schedules.setEnabled(own(chatId, taskId).id, isEnabled)),
    runNow: async (chatId, taskId) =>
      forModel(await around().schedules.runNow(own(chatId, taskId).id)),
    delete(chatId, taskId) {
      const { schedules, scheduleRequests } = around();
      return schedules.get(taskId)?.chatId === chatId && scheduleRequests.delete(taskId);
    },
  };
}

/** The chat's model may be another than the one that the user has trusted with the task. */
function forModel(task: ScheduledTask): ScheduledTask {
  const { title, prompt, userRequest } = task;
  return {
    ...task,
    title: withoutSecrets(title),
    prompt: withoutSecrets(prompt),
    ...(userRequest !== undefined && { userRequest: withoutSecrets(userRequest) }),
  };
}

function requestIn({ turns }: ChatRecord, turnId: string, args: Record<string, unknown>) {
  const turn = turns.find(({ id }) => id === turnId);
  return turn && requestForScheduleTool(turn, args.user_request);
}

function readSpec(patch: StructuredScheduleInput, now: number): ScheduleSpec {
  const { prompt, scheduleText } = patch;
  if (hasScheduleTiming(patch)) {
    if (!prompt?.trim()) throw new Error("Provide the execution prompt for this scheduled task.");
    return buildStructuredScheduleSpec(patch, now);
  }
  // What stands apart from the time may speak of any other.
  const read = parseScheduleText(trimmedText(scheduleText) || trimmedText(prompt), now);
  const task = (scheduleText && trimmedText(prompt)) || read?.prompt;
  if (!read || !task) throw new Error("Provide a structured cadence and an execution prompt.");
  return { ...read, prompt: task };
}

/** A new description without a new time would be a lie, so the time is read from it. */
function withTiming(patch: StructuredScheduleInput, now: number): StructuredScheduleInput {
  if (!patch.scheduleText?.trim() || hasScheduleTiming(patch)) return patch;
  const read = parseScheduleText(patch.scheduleText, now);
  if (!read) throw new Error("Provide a structured cadence for this scheduled task.");
  const { kind, cronExpression, intervalMs, runAt } = triggerOf(read);
  return {
    ...patch,
    kind,
    ...(cronExpression && { cronExpression }),
    ...(intervalMs && { intervalMinutes: intervalMs / 60_000 }),
    ...(runAt && { runAt }),
  };
}

/** The same call, made again in the same turn, gives the same task. */
function callKey(turnId: string, patch: StructuredScheduleInput): string {
  const { prompt, title, kind, scheduleText, delayMinutes, intervalMinutes } = patch;
  const { timeOfDay, daysOfWeek, runAt, cronExpression } = patch;
  const timing = [delayMinutes, intervalMinutes, timeOfDay, daysOfWeek, runAt, cronExpression];
  const parts = [turnId, prompt, title, kind, scheduleText, ...timing];
  return `agent:${sha256(JSON.stringify(parts.map((part) => part ?? null)))}`;
}

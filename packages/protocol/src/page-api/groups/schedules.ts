import * as z from "zod/mini";
import { record } from "../../records/record.ts";
import {
  type StructuredScheduleInput,
  scheduledTaskSchema,
  type SchedulePromptRequest,
  schedulePromptInfoSchema,
} from "../../records/schedules.ts";
import { chatId, flag, id, input, longText } from "../arguments.ts";
import { call } from "../members.ts";

const scheduleId = { scheduleId: id };
const tracked = { tracked: true } as const;

/** Prompts that are sent into a chat at their time. */
export const schedules = {
  /** Has a model write the prompt that the schedule would send, to be reviewed. */
  preparePrompt: call(
    "schedules:prepare-prompt",
    [{ chatId: z.nullish(id) }, { input: input<SchedulePromptRequest>() }],
    record({ prompt: z.string(), info: schedulePromptInfoSchema, draftId: z.string() }),
    tracked,
  ),
  /** Without a chat: all. */
  list: call("schedules:list", [{ chatId: z.nullish(id) }], z.array(scheduledTaskSchema)),
  create: call(
    "schedules:create",
    [chatId, { input: input<StructuredScheduleInput>() }],
    scheduledTaskSchema,
    tracked,
  ),
  /** Reads a sentence such as "in 15m check tests". */
  createText: call(
    "schedules:create-text",
    [chatId, { text: longText }, { submissionId: z.nullish(id) }],
    scheduledTaskSchema,
    tracked,
  ),
  update: call(
    "schedules:update",
    [scheduleId, { input: z._default(input<StructuredScheduleInput>(), {}) }],
    scheduledTaskSchema,
    tracked,
  ),
  setEnabled: call("schedules:set-enabled", [scheduleId, { enabled: flag }], scheduledTaskSchema),
  runNow: call("schedules:run-now", [scheduleId], scheduledTaskSchema),
  delete: call("schedules:delete", [scheduleId], z.boolean()),
};

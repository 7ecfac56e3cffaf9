import type { ScheduleSpec } from "@zundra/gateway/schedule-input/structured-input";
import { buildStructuredScheduleSpec } from "@zundra/gateway/schedule-input/structured-input";
import type { StructuredScheduleInput } from "@zundra/protocol/records/schedules";
import { textOf } from "@zundra/protocol/values";
import type { ScheduleQuestion } from "./schedule-drafts.ts";
import {
  readJsonAnswer,
  readSchedulePrompt,
  SCHEDULE_PROMPT_GUIDANCE,
} from "./schedule-prompts.ts";
import { currentTimeZone } from "./schedule-timing.ts";

const longestSentence = 2000;

const system = `${SCHEDULE_PROMPT_GUIDANCE}
Return one JSON object with the fields valid, kind, title, prompt and scheduleText. Set valid to true only when the sentence names both a time and something to do; never assume a schedule that it doesn't name. Tell when apart from the task: a single run by delaySeconds, or by runAtIso as the local date and time without an offset; a repeat at a fixed interval by intervalSeconds; a rule of the calendar by cronExpression, five standard fields in local time. Turn times of another time zone into local ones. A repeat has no end: set valid to false when the sentence names one, or anything else about the time that these fields can't tell. scheduleText tells the time, and title names the task, each in a few words of the user's language.`;

const schema = {
  type: "object",
  properties: {
    valid: { type: "boolean" },
    kind: { type: "string", enum: ["once", "interval", "cron"] },
    title: { type: "string" },
    prompt: { type: "string" },
    scheduleText: { type: "string" },
    runAtIso: { type: "string" },
    cronExpression: { type: "string" },
    delaySeconds: { type: "number" },
    intervalSeconds: { type: "number" },
  },
  required: ["valid"],
};

export interface ReadSentence {
  spec: ScheduleSpec;
  /** "" where the model gave none. */
  title: string;
}

/** Has a model find time and task in a sentence; nothing for one that is too long to be one. */
export function sentenceQuestion(
  sentence: string,
  now: () => number,
): ScheduleQuestion<ReadSentence> | undefined {
  if (!sentence || sentence.length > longestSentence) return undefined;
  // First, or the time would be that of the zone in which the computer was before.
  const timeZone = currentTimeZone();
  const localTime = new Date(now()).toLocaleString("en-US", {
    dateStyle: "full",
    timeStyle: "long",
  });
  return {
    system,
    schema,
    payload: { request: sentence, localTime, timeZone },
    read(answer) {
      const prompt = readSchedulePrompt(answer, sentence);
      const fields = readJsonAnswer(answer);
      if (!prompt || fields?.valid !== true) return undefined;
      const timing = readTiming(fields, now());
      const scheduleText = textOf(fields.scheduleText);
      if (!timing) return undefined;
      const spec = buildStructuredScheduleSpec({ ...timing, scheduleText, prompt }, now());
      return { spec, title: textOf(fields.title) };
    },
  };
}

function readTiming(
  fields: Record<string, unknown>,
  now: number,
): StructuredScheduleInput | undefined {
  const { kind, cronExpression, intervalSeconds, delaySeconds, runAtIso } = fields;
  if (kind === "cron" && typeof cronExpression === "string") return { kind, cronExpression };
  if (kind === "interval" && isAtLeast(intervalSeconds, 10)) {
    return { kind, intervalMinutes: intervalSeconds / 60 };
  }
  if (kind !== "once") return undefined;
  if (isAtLeast(delaySeconds, 5)) return { kind, delayMinutes: delaySeconds / 60 };
  const runAt = localTime(textOf(runAtIso), now);
  return runAt > now ? { kind, runAt: new Date(runAt).toISOString() } : undefined;
}

function isAtLeast(value: unknown, least: number): value is number {
  return typeof value === "number" && Number.isFinite(value) && value >= least;
}

/**
 * Models like to add the offset of today, which is another one on the other side of a change to summer time: what
 * is meant is the time on the clock.
 */
function localTime(text: string, now: number): number {
  const offset = /(?:([+-])(\d\d):?(\d\d)|Z)$/i.exec(text);
  if (!offset || !text.includes("T")) return Date.parse(text);
  const [whole, sign = "+", hours = 0, minutes = 0] = offset;
  const east = (Number(hours) * 60 + Number(minutes)) * (sign === "-" ? -1 : 1);
  const isOurs = east === -new Date(now).getTimezoneOffset();
  return Date.parse(isOurs ? text.slice(0, -whole.length) : text);
}

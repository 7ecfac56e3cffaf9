import type { StructuredScheduleInput } from "@zundra/protocol/records/schedules";
import type { ScheduleTiming } from "./structured-input.ts";

type Patch = Pick<
  StructuredScheduleInput,
  "prompt" | "title" | "userRequest" | "enabled" | "scheduleText"
> &
  ScheduleTiming;

const texts = ["prompt", "title", "userRequest", "scheduleText"] as const;
const timing = [
  "kind",
  "delayMinutes",
  "intervalMinutes",
  "timeOfDay",
  "daysOfWeek",
  "runAt",
  "cronExpression",
] as const;

/**
 * What a form or an agent's tool call says of a schedule, under our names. Agents write `run_at`, and often a number
 * as a text. Empty texts in the timing are what an agent sends for a field that it doesn't use.
 */
export function normalizeScheduleArgs(args: Readonly<Record<string, unknown>>): Patch {
  const patch: Record<string, unknown> = {};
  for (const name of texts) {
    const value = argument(args, name);
    if (typeof value === "string") patch[name] = value;
  }
  if (typeof args.enabled === "boolean") patch.enabled = args.enabled;
  for (const name of timing) {
    const value = argument(args, name);
    if (value === undefined || value === null || value === "") continue;
    patch[name] = name.endsWith("Minutes") && typeof value === "string" ? Number(value) : value;
  }
  return patch;
}

/** Whether the fields tell when a schedule runs. */
export function hasScheduleTiming(patch: ScheduleTiming): boolean {
  return timing.some((name) => patch[name] !== undefined);
}

function argument(args: Readonly<Record<string, unknown>>, name: string): unknown {
  return args[name] ?? args[name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];
}

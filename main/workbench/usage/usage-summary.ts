import type {
  UsageCalendarDay,
  UsageCoverage,
  UsageSummary,
  UsageSummaryOptions,
} from "@zundra/protocol/records/usage";
import {
  currentStreak,
  dateOfDay,
  dayNumber,
  daysIn,
  isCalendarDate,
  longestStreak,
} from "./calendar-days.ts";
import { AGENTS, PROVIDERS, type UsageEvent } from "./usage-event.ts";
import { UsageTally } from "./usage-tally.ts";

const maximumDays = 3660;

/** What the usage page shows. Fails with a sentence for the user when the options make no sense. */
export function summarizeUsage(
  events: readonly UsageEvent[],
  coverage: readonly UsageCoverage[],
  options: UsageSummaryOptions,
  now: number,
): UsageSummary {
  const timeZone = options.timeZone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone;
  const dayOf = daysIn(timeZone);
  const today = dayOf(now);
  const { from, to } = dateRange(options, Number(today.slice(0, 4)));

  const lifetime = new UsageTally();
  const totals = new UsageTally();
  const byAgent = new Map(AGENTS.map((agent) => [agent, new UsageTally()]));
  const byProvider = new Map(PROVIDERS.map((provider) => [provider, new UsageTally()]));
  const byDay = new Map<string, UsageEvent[]>();
  for (const event of events) {
    if (!isAsked(options.origin, event.origin) || !isAsked(options.agent, event.agent)) continue;
    const day = dayOf(event.occurredAt);
    lifetime.add(event, day);
    const dayEvents = byDay.get(day);
    if (dayEvents) dayEvents.push(event);
    else byDay.set(day, [event]);
    if (day < from || day > to) continue;
    for (const tally of [totals, byAgent.get(event.agent), byProvider.get(event.provider)]) {
      tally?.add(event, day);
    }
  }

  const calendar = datesBetween(from, to).map((date) => calendarDay(date, byDay.get(date) ?? []));
  const years = new Set([today, ...byDay.keys()].map((day) => Number(day.slice(0, 4))));
  return {
    range: { from, to, timeZone },
    totals: totals.result(),
    lifetime: lifetime.result(),
    currentStreak: currentStreak(byDay.keys(), today),
    longestStreak: longestStreak(byDay.keys()),
    peakDay: peakDay(calendar),
    availableYears: [...years].toSorted((a, b) => b - a),
    calendar,
    byAgent: Array.from(byAgent, ([agent, tally]) => ({ agent, ...tally.result() })),
    byProvider: Array.from(byProvider, ([provider, tally]) => ({ provider, ...tally.result() })),
    coverage: structuredClone([...coverage]),
    recordedAt: new Date(now).toISOString(),
  };
}

function dateRange(options: UsageSummaryOptions, thisYear: number): { from: string; to: string } {
  const { year = thisYear } = options;
  if (!Number.isInteger(year) || year < 2000 || year > 2200) {
    throw new Error("Choose a valid year.");
  }
  const { from = `${year}-01-01`, to = `${year}-12-31` } = options;
  if (!isCalendarDate(from) || !isCalendarDate(to) || from > to) {
    throw new Error("Choose a valid date range.");
  }
  if (dayNumber(to) - dayNumber(from) >= maximumDays) {
    throw new Error("Choose a date range of ten years or less.");
  }
  return { from, to };
}

function isAsked(wanted: string | undefined, value: string): boolean {
  return wanted === undefined || wanted === "all" || wanted === value;
}

function datesBetween(from: string, to: string): string[] {
  const first = dayNumber(from);
  return Array.from({ length: dayNumber(to) - first + 1 }, (_, index) => dateOfDay(first + index));
}

function calendarDay(date: string, events: readonly UsageEvent[]): UsageCalendarDay {
  const tally = new UsageTally();
  for (const event of events) tally.add(event, date);
  const { turns, requests, media, sessions, totalTokens, tokenEvents, unknownTokenEvents } =
    tally.result();
  const level = activityLevel(turns || requests || media || events.length);
  return {
    date,
    turns,
    requests,
    media,
    sessions,
    totalTokens,
    tokenEvents,
    unknownTokenEvents,
    level,
  };
}

/** How busy a day was, from 0 to 4. */
function activityLevel(activity: number): number {
  return [1, 3, 6, 13].filter((least) => activity >= least).length;
}

/** The first of the days with the most tokens. */
function peakDay(calendar: readonly UsageCalendarDay[]): UsageCalendarDay | null {
  return calendar.reduce<UsageCalendarDay | null>((peak, day) => {
    if (day.totalTokens === null) return peak;
    return peak?.totalTokens != null && peak.totalTokens >= day.totalTokens ? peak : day;
  }, null);
}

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
import { AGENTS, PROVIDERS, type UsageEvent, type UsageOrigin } from "./usage-event.ts";
import { UsageTally } from "./usage-tally.ts";

const maximumDays = 3660;

/** What was used on one day, of one agent and provider, in our chats or outside of them. */
export interface UsageShare {
  day: string;
  origin: UsageOrigin;
  agent: string;
  provider: string;
  tally: UsageTally;
}

/** Adds events up by the days on which they fall for the user. */
export class UsageShares {
  readonly #dayOf: (time: string) => string;
  readonly #shares = new Map<string, UsageShare>();

  constructor(dayOf: (time: string) => string) {
    this.#dayOf = dayOf;
  }

  readonly add = (event: UsageEvent): void => {
    const { agent, provider, origin } = event;
    const day = this.#dayOf(event.occurredAt);
    const key = `${day} ${origin} ${agent} ${provider}`;
    let share = this.#shares.get(key);
    if (!share) {
      share = { day, origin, agent, provider, tally: new UsageTally() };
      this.#shares.set(key, share);
    }
    share.tally.add(event, day);
  };

  list(): UsageShare[] {
    return [...this.#shares.values()];
  }
}

/** What a summary is asked for, once it has been checked. */
export class UsageQuestion {
  readonly #options: UsageSummaryOptions;
  readonly #now: number;
  readonly timeZone: string;
  readonly dayOf: (time: string | number) => string;
  readonly #range: { from: string; to: string };

  /** Fails with a sentence for the user when the options make no sense. */
  constructor(options: UsageSummaryOptions, now: number) {
    this.#options = options;
    this.#now = now;
    this.timeZone = options.timeZone ?? new Intl.DateTimeFormat().resolvedOptions().timeZone;
    this.dayOf = daysIn(this.timeZone);
    this.#range = dateRange(options, Number(this.dayOf(now).slice(0, 4)));
  }

  answer(all: readonly UsageShare[], coverage: readonly UsageCoverage[]): UsageSummary {
    const { from, to } = this.#range;
    const today = this.dayOf(this.#now);
    const wanted = this.#options;
    const shares = all.filter(
      ({ origin, agent }) => isAsked(wanted.origin, origin) && isAsked(wanted.agent, agent),
    );
    const days = byDay(shares);
    const inRange = shares.filter(({ day }) => day >= from && day <= to);
    const calendar = datesBetween(from, to).map((date) => calendarDay(date, days.get(date) ?? []));
    const years = new Set([today, ...days.keys()].map((day) => Number(day.slice(0, 4))));
    return {
      range: { from, to, timeZone: this.timeZone },
      totals: sumOf(inRange).result(),
      lifetime: sumOf(shares).result(),
      currentStreak: currentStreak(days.keys(), today),
      longestStreak: longestStreak(days.keys()),
      peakDay: peakDay(calendar),
      availableYears: [...years].toSorted((a, b) => b - a),
      calendar,
      byAgent: AGENTS.map((agent) => ({
        agent,
        ...sumOf(inRange.filter((share) => share.agent === agent)).result(),
      })),
      byProvider: PROVIDERS.map((provider) => ({
        provider,
        ...sumOf(inRange.filter((share) => share.provider === provider)).result(),
      })),
      coverage: structuredClone([...coverage]),
      recordedAt: new Date(this.#now).toISOString(),
    };
  }
}

function byDay(shares: readonly UsageShare[]): Map<string, UsageShare[]> {
  const days = new Map<string, UsageShare[]>();
  for (const share of shares) {
    const day = days.get(share.day);
    if (day) day.push(share);
    else days.set(share.day, [share]);
  }
  return days;
}

function sumOf(shares: readonly UsageShare[]): UsageTally {
  const sum = new UsageTally();
  for (const { tally } of shares) sum.addTally(tally);
  return sum;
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

function calendarDay(date: string, shares: readonly UsageShare[]): UsageCalendarDay {
  const sum = sumOf(shares);
  const { turns, requests, media, sessions, totalTokens, tokenEvents, unknownTokenEvents } =
    sum.result();
  const level = activityLevel(sum.activity);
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

import { afterEach, describe, expect, it, vi } from "vitest";
import { workTime } from "../../../../tests/work-time.ts";
import { parseCountWord, parseCron, parseScheduleText, parseScheduleWithPrompt } from "./index.ts";

/** Saturday, 1 March 2025, 08:00 on this computer's clock. */
const now = new Date(2025, 2, 1, 8);
const at = (day: number, hour: number, minute = 0) => new Date(2025, 2, day, hour, minute);
const minutes = 60_000;

const readLine = (text: string) => {
  const schedule = parseScheduleText(text, now);
  if (!schedule) return undefined;
  const { kind, scheduleText, prompt } = schedule;
  if (schedule.kind === "cron") return [kind, scheduleText, prompt, schedule.cronExpression];
  if (schedule.kind === "interval") return [kind, scheduleText, prompt, schedule.intervalMs];
  return [kind, scheduleText, prompt, schedule.delayMs ?? new Date(schedule.runAt)];
};

describe("a line with a time in it", () => {
  it.each([
    [
      "0 9 * * 1-5 summarise the inbox",
      "cron",
      "Cron (0 9 * * 1-5)",
      "summarise the inbox",
      "0 9 * * 1-5",
    ],
    ["weekdays 9am standup", "cron", "Weekdays · 09:00", "standup", "0 9 * * 1-5"],
    ["every friday at 5pm report", "cron", "Fri 17:00", "report", "0 17 * * 5"],
    ["工作日下午3点半 站会", "cron", "工作日 15:30", "站会", "30 15 * * 1-5"],
    ["每周天9点 复盘", "cron", "每周日 09:00", "复盘", "0 9 * * 0"],
    ["daily 5:00 reports", "cron", "Daily at 05:00", "reports", "0 5 * * *"],
    ["每天 09:00 汇总进度", "cron", "Daily at 09:00", "汇总进度", "0 9 * * *"],
    ["每天9点汇总进度", "cron", "每天 09:00", "汇总进度", "0 9 * * *"],
    ["每日 09:00 汇总", "cron", "每天 09:00", "汇总", "0 9 * * *"],
    ["明天下午3点半 开会", "once", "明天 15:30", "开会", at(2, 15, 30)],
    ["今晚8点 看书", "once", "20:00", "看书", at(1, 20)],
    ["3点 开会", "once", "03:00", "开会", at(2, 3)],
    ["At 9 call mom", "once", "At 09:00", "call mom", at(1, 9)],
    ["at 9 amazing things", "once", "At 09:00", "amazing things", at(1, 9)],
    ["tomorrow at 9:30 standup", "once", "Tomorrow 09:30", "standup", at(2, 9, 30)],
    ["every 1.5 hours", "interval", "Every 1.5h", "", 90 * minutes],
    ["每30分钟检查构建", "interval", "每 30 分钟", "检查构建", 30 * minutes],
    ["daily 5 reports", "interval", "Daily", "5 reports", 1440 * minutes],
    ["in 15m check tests", "once", "In 15m", "check tests", 15 * minutes],
    ["An hour later call back", "once", "In 1h", "call back", 60 * minutes],
    ["1分钟后和我说你好", "once", "1分钟后", "和我说你好", minutes],
    ["半小时后 提醒我", "once", "30分钟后", "提醒我", 30 * minutes],
    ["提醒我喝水，半小时后", "once", "0.5小时后", "提醒我喝水", 30 * minutes],
    ["check the build in 2 hours.", "once", "In 2h", "check the build", 120 * minutes],
    ["log in in 5 minutes", "once", "In 5m", "log in", 5 * minutes],
    ["在5分钟后提醒我喝水", "once", "5分钟后", "提醒我喝水", 5 * minutes],
    ["在9点开会", "once", "09:00", "开会", at(1, 9)],
    ["在9:30周会", "once", "At 09:30", "周会", at(1, 9, 30)],
    ["at 5 p.m. call mom", "once", "At 17:00", "call mom", at(1, 17)],
    ["at 5 o'clock tea", "once", "At 05:00", "tea", at(2, 5)],
    ["at 9.30 standup", "once", "At 09:30", "standup", at(1, 9, 30)],
    ["每天晚上12点 备份", "cron", "每天 24:00", "备份", "0 0 * * *"],
    ["每周五晚上12点 备份", "cron", "每周五 24:00", "备份", "0 0 * * 6"],
    ["今晚12点 备份", "once", "24:00", "备份", at(2, 0)],
    ["明晚12点 备份", "once", "明天 24:00", "备份", at(3, 0)],
    ["每天一杯水", "interval", "每 1 天", "一杯水", 1440 * minutes],
    ["every day 30 minutes of yoga", "interval", "Every 1d", "30 minutes of yoga", 1440 * minutes],
    [
      "in 15m ask about tomorrow at 9:30",
      "once",
      "In 15m",
      "ask about tomorrow at 9:30",
      15 * minutes,
    ],
    ["at 5pm read Monday's report", "once", "At 17:00", "read Monday's report", at(1, 17)],
    ["every hour list 5 new issues", "interval", "Every 1h", "list 5 new issues", 60 * minutes],
    [
      "every 30m summarise the build for me",
      "interval",
      "Every 30m",
      "summarise the build for me",
      30 * minutes,
    ],
    ["every day at 18:00 plan tomorrow", "cron", "Daily at 18:00", "plan tomorrow", "0 18 * * *"],
    ["每天9点总结今天的邮件", "cron", "每天 09:00", "总结今天的邮件", "0 9 * * *"],
    ["每小时检查一次邮件", "interval", "每 1 小时", "检查一次邮件", 60 * minutes],
    ["下午三点一刻 开会", "once", "15:15", "开会", at(1, 15, 15)],
  ])("%s", (text, ...expected) => {
    expect(readLine(text)).toEqual(expected);
  });

  it.each([
    "tomorrow at 9 standup",
    "in 4s ping",
    "every 5 seconds ping",
    "工作日 0点 备份",
    "工作日930 站会",
    "5分 好评",
    "at 100 Main Street pick up a parcel",
    "at 5 minutes past nine call",
    "at 9-11 meeting",
    "at 5pm-6pm meeting",
    "at 9 30 standup",
    "at 17h call",
    "at 9h30 call",
    "at 3rd Street pick up a parcel",
    "at 5pm tomorrow call",
    "every day at 9 standup",
    "weekly on Monday report",
    "in 2 days at 9:30 call",
    "2天后上午9点 开会",
    "in 1 hour and 30 minutes call",
    "in 2 hours and a half call",
    "every 2 hours 30 minutes call",
    "1小时30分钟后 开会",
    "2天半后 开会",
    "每周一 开会",
    "每周末 打扫",
    "每天晚上 看书",
    "every day check mail at 9:00",
    "every day summarise my inbox at 9am",
    "daily standup notes in the morning",
    "every week send the report on monday at 9",
    "every 10 minutes until 5pm check the build",
    "every 10 minutes for 2 hours check the build",
    "hourly between 9:00 and 17:00 check the build",
    "every 30 minutes check the build from 9 to 17",
    "*/10 * * * * check the build until Friday",
    "weekdays 9am standup and 5pm summary",
    "every day check mail at nine",
    "every day at 9:00 from tomorrow report",
    "*/10 * * * * check the build today",
    "at 3pm EST call mom",
    "at 9 est call mom",
    "every day at 9:00 Berlin time report",
    "0 9 * * * UTC report",
    "at 9 call mom tomorrow",
    "today at 7:00 call mom",
    "in 5 minutes check the build every hour",
    "every hour check the build, starting in 5 minutes",
    "每天检查邮件，早上9点",
    "每30分钟检查构建直到下午5点",
    "9点 北京时间 开会",
    "ad review",
    "check the build",
    " ",
  ])("tells none in %j", (text) => {
    expect(parseScheduleText(text, now)).toBeUndefined();
  });

  it("needs something to do only where that is asked", () => {
    expect(parseScheduleText("0 9 * * 1-5", now)).toMatchObject({ kind: "cron", prompt: "" });
    expect(parseScheduleWithPrompt("0 9 * * 1-5", now)).toBeUndefined();
  });

  it("fails when no date can hold the first run", () => {
    expect(() => parseScheduleText("every 99999999999999 weeks x", now)).toThrow(RangeError);
  });

  it.each([" ", "1", "，", "每 ", "at ", "in 1 ", "1,"])(
    "is found soon in a megabyte of %j",
    (piece) => {
      const started = workTime();
      parseScheduleText(`x${piece.repeat(1_000_000)}x`, now);
      parseScheduleText(`${piece.repeat(1_000_000)}x`, now);
      parseScheduleText(`工作日${piece.repeat(1_000_000)}x`, now);
      expect(workTime() - started).toBeLessThan(4000);
    },
  );
});

describe("the next run of a cron expression", () => {
  afterEach(() => vi.unstubAllEnvs());

  it.each([
    ["0 9 * * *", at(1, 9), at(2, 9)],
    ["0 9 * * *", new Date(2025, 2, 1, 8, 59, 59), at(1, 9)],
    ["0 9 13 * 5", at(1, 9), at(7, 9)],
    ["0 9 13 * 5", at(7, 9), at(13, 9)],
    ["5/15 * * * 7", at(1, 9), at(2, 0, 5)],
    ["0 0 29 2 *", at(1, 9), new Date(2028, 1, 29)],
    ["0 0 31 2 *", at(1, 9), undefined],
    ["60 * * * *", at(1, 9), undefined],
    ["1-2-3 * * * *", at(1, 9), undefined],
    ["* * * *", at(1, 9), undefined],
  ])("%s after %s", (expression, time, expected) => {
    expect(parseCron(expression, time)).toEqual(expected);
  });

  it.each([
    ["Europe/Berlin", "30 2 * * *", "2025-03-30T00:59:00Z", "2025-03-30T01:00:00Z"],
    ["Europe/Berlin", "30 2 * * *", "2025-03-30T01:00:00Z", "2025-03-31T00:30:00Z"],
    ["Europe/Berlin", "30 2 31 * *", "2025-03-30T00:59:00Z", "2025-03-31T00:30:00Z"],
    ["Europe/Berlin", "30 * * * *", "2025-03-30T00:59:00Z", "2025-03-30T01:30:00Z"],
    ["Europe/Berlin", "30 2 * * *", "2025-10-26T00:30:00Z", "2025-10-27T01:30:00Z"],
    ["Europe/Berlin", "30 * * * *", "2025-10-26T00:30:00Z", "2025-10-26T01:30:00Z"],
    ["Europe/Berlin", "* * * * *", "2025-10-26T01:30:00Z", "2025-10-26T01:31:00Z"],
    ["Australia/Adelaide", "15 2 * * *", "2025-10-04T16:20:00Z", "2025-10-04T16:30:00Z"],
    ["Australia/Adelaide", "15 2 * * *", "2025-10-04T16:30:00Z", "2025-10-05T15:45:00Z"],
    ["Australia/Lord_Howe", "15 2 * * *", "2025-10-04T15:00:00Z", "2025-10-04T15:30:00Z"],
    ["Australia/Lord_Howe", "45 2 * * *", "2025-10-04T15:00:00Z", "2025-10-04T15:45:00Z"],
    ["America/Santiago", "0 0 * * *", "2025-09-07T03:59:00Z", "2025-09-07T04:00:00Z"],
  ])("when the clock changes in %s: %s after %s", (zone, expression, time, expected) => {
    vi.stubEnv("TZ", zone);
    expect(parseCron(expression, new Date(time))).toEqual(new Date(expected));
  });
});

it.each([
  ["半", 0.5],
  ["An", 1],
  ["0", undefined],
  ["十五", 15],
  ["九十九", 99],
  ["零半", 0.5],
  ["两十", undefined],
  ["1半", undefined],
])("reads the count %s as %s", (word, count) => {
  expect(parseCountWord(word)).toBe(count);
});

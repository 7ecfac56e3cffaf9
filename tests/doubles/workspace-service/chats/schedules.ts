import { parseCron, parseScheduleWithPrompt } from "@zundra/gateway/schedule-input";
import { buildStructuredScheduleSpec } from "@zundra/gateway/schedule-input/structured-input";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { recordIdSchema } from "@zundra/protocol/schemas";
import type { SessionTurn } from "@zundra/protocol/session";
import * as z from "zod/mini";
import type { Account } from "../accounts/account.ts";
import { Refusal } from "../transport/refusal.ts";
import { route } from "../transport/route.ts";
import type { Chat } from "./chat.ts";

interface Task extends ScheduledTask {
  timezone: string;
}

const longestDelay = 24 * 3_600_000;
const timingFields = [
  "kind",
  "delayMinutes",
  "intervalMinutes",
  "timeOfDay",
  "daysOfWeek",
  "runAt",
  "cronExpression",
] as const;

/** Messages that go into their chats by themselves, at their time. */
export class Schedules {
  readonly #tasks = new Map<string, Task>();
  readonly #timers = new Map<string, () => void>();
  readonly #account: Account;

  constructor(account: Account) {
    this.#account = account;
    account.chats.onEnd.push((chat, ended) => this.#settle(chat, ended));
  }

  list(chatId?: string): object[] {
    return [...this.#tasks.values()].filter((task) => !chatId || task.chatId === chatId);
  }

  add(chat: Chat, input: Input): object {
    const { submissionId } = input;
    const known = [...this.#tasks.values()].find(
      ({ submissionKey }) => submissionKey && submissionKey === submissionId,
    );
    if (known) return { ...known, alreadyScheduled: true };
    const { agent, model, effort, permission, cwd = "" } = chat.summary;
    const selection = { agent, model, effort, permission };
    const spec = this.#read(input);
    if (!spec.nextRunAt || !spec.prompt) throw new Refusal(400, "invalid_schedule");
    const task = {
      ...selection,
      cwd,
      id: `schedule_${crypto.randomUUID()}`,
      chatId: chat.id,
      title: spec.prompt.slice(0, 60),
      enabled: true,
      runCount: 0,
      runs: [],
      createdAt: this.#account.time.text(),
      ...(submissionId && { submissionKey: submissionId }),
      ...spec,
    } as Task;
    this.#tasks.set(task.id, task);
    return this.#plan(task);
  }

  change(id: string, input: Input): object {
    return this.#plan(Object.assign(this.#get(id), this.#read(input)));
  }

  act(id: string, action: "pause" | "resume" | "run"): object {
    const task = this.#get(id);
    if (action === "run") this.#run(task);
    else task.enabled = action === "resume";
    if (!task.enabled) task.nextRunAt = null;
    else if (!task.nextRunAt) task.nextRunAt = this.#laterRun(task);
    return this.#plan(task);
  }

  remove(id: string): boolean {
    this.#timers.get(id)?.();
    this.#account.pages.changed();
    return this.#tasks.delete(id);
  }

  #get(id: string) {
    const task = this.#tasks.get(id);
    if (!task) throw new Refusal(404, "schedule_not_found");
    return task;
  }

  /** What the input says of when and what; nothing of what it leaves out. */
  #read(input: Input): Partial<Task> {
    const { raw, timezone, title, enabled } = input;
    const tellsWhen = raw !== undefined || timingFields.some((name) => name in input);
    const spec = tellsWhen ? this.#timing(input) : undefined;
    const prompt = input.executionPrompt ?? input.prompt ?? spec?.prompt;
    return {
      timezone,
      ...spec,
      ...(prompt && { prompt }),
      ...(title && { title }),
      ...(enabled !== undefined && { enabled }),
    };
  }

  #timing({ raw, timezone, ...input }: Input) {
    try {
      const spec = inZone(timezone, this.#account.time.now(), (time) =>
        raw === undefined
          ? buildStructuredScheduleSpec(input, time)
          : parseScheduleWithPrompt(raw, time),
      );
      if (spec) return spec;
    } catch {
      // It says why to the user of this computer; from the service comes a code.
    }
    throw new Refusal(400, "invalid_schedule");
  }

  #plan(task: Task): object {
    this.#timers.get(task.id)?.();
    if (task.enabled && task.nextRunAt) {
      const delay = Math.max(0, Date.parse(task.nextRunAt) - this.#account.time.now());
      // Longer ones would pass at once.
      const next = () => (delay > longestDelay ? this.#plan(task) : this.#run(task));
      const wait = Math.min(delay, longestDelay);
      this.#timers.set(task.id, this.#account.time.after(wait, next));
    }
    this.#account.pages.changed();
    return task;
  }

  #run(task: Task): void {
    const { chats, time } = this.#account;
    const chat = chats.list.find(task.chatId);
    if (!chat) {
      this.remove(task.id);
      return;
    }
    const startedAt = time.text();
    const run = { id: crypto.randomUUID(), startedAt };
    const turn = chat.running ? undefined : this.#send(task);
    const status = turn ? "running" : "missed";
    task.runs = [...(task.runs ?? []), { ...run, status, ...(turn && { turnId: turn.id }) }];
    Object.assign(task, { runCount: task.runCount + 1, lastRunAt: startedAt, lastStatus: status });
    task.nextRunAt = this.#laterRun(task);
    this.#plan(task);
  }

  #send({ chatId, prompt, userRequest }: ScheduledTask): SessionTurn {
    const message = { text: prompt, displayText: userRequest, workflowKind: "schedule" };
    return this.#account.chats.send(chatId, message);
  }

  #laterRun({ kind, runAt = "", intervalMs = 0, cronExpression = "", timezone }: Task) {
    const now = this.#account.time.now();
    if (kind === "once") return Date.parse(runAt) > now ? runAt : null;
    if (kind === "interval") return new Date(now + intervalMs).toISOString();
    const next = inZone(timezone, now, (time) => {
      return { nextRunAt: parseCron(cronExpression, time)?.toISOString() };
    });
    return next.nextRunAt ?? null;
  }

  #settle({ id }: Chat, { id: turnId, status }: SessionTurn): void {
    const tasks = [...this.#tasks.values()].filter(({ chatId }) => chatId === id);
    const run = tasks.flatMap(({ runs = [] }) => runs).find((one) => one.turnId === turnId);
    if (run) Object.assign(run, { status, finishedAt: this.#account.time.text() });
  }
}

/** Reads the clock as it hangs in the task's own time zone. */
function inZone<Found extends { nextRunAt?: string | undefined } | undefined>(
  timeZone: string,
  now: number,
  find: (time: number) => Found,
): Found {
  const shift =
    Date.parse(new Date(now).toLocaleString("en-US", { timeZone })) - (now - (now % 1000));
  const found = find(now + shift);
  if (found?.nextRunAt) {
    const nextRunAt = new Date(Date.parse(found.nextRunAt) - shift).toISOString();
    return { ...found, nextRunAt, ...("runAt" in found && { runAt: nextRunAt }) };
  }
  return found;
}

const text = z.optional(z.string());
const input = z.strictObject({
  raw: text,
  timezone: z.string(),
  prompt: text,
  title: text,
  kind: z.optional(z.enum(["once", "interval", "cron", "daily", "weekdays", "weekly"])),
  delayMinutes: z.optional(z.number()),
  intervalMinutes: z.optional(z.number()),
  timeOfDay: text,
  daysOfWeek: z.optional(z.array(z.enum(["mon", "tue", "wed", "thu", "fri", "sat", "sun"]))),
  runAt: text,
  cronExpression: text,
  scheduleText: text,
  userRequest: text,
  executionPrompt: text,
  draftId: text,
  submissionId: text,
  enabled: z.optional(z.boolean()),
});
type Input = z.infer<typeof input>;

const id = recordIdSchema;
const preparing = z.strictObject({
  chatId: id,
  input: z.strictObject({
    instruction: z.string(),
    recurring: z.optional(z.boolean()),
    agent: text,
    model: text,
  }),
});

export const scheduleRoutes = [
  route("GET /v1/schedules", { query: ["chatId"] }, ({ account, query }) =>
    account.schedules.list(query.chatId),
  ),
  route(
    "POST /v1/schedules",
    { body: z.strictObject({ chatId: id, input }) },
    ({ account, body }) => account.schedules.add(account.chats.get(body.chatId), body.input),
  ),
  route("POST /v1/schedules/prepare-prompt", { body: preparing }, ({ body }) => {
    const info = { source: "original", reason: "verbatim" };
    return { prompt: body.input.instruction, info, draftId: crypto.randomUUID() };
  }),
  route(
    "PATCH /v1/schedules/:schedule",
    { body: z.strictObject({ input }) },
    ({ account, ids, body }) => account.schedules.change(ids.schedule, body.input),
  ),
  route(
    "POST /v1/schedules/:schedule",
    { body: z.strictObject({ action: z.enum(["pause", "resume", "run"]) }) },
    ({ account, ids, body }) => account.schedules.act(ids.schedule, body.action),
  ),
  route("DELETE /v1/schedules/:schedule", {}, ({ account, ids }) =>
    account.schedules.remove(ids.schedule),
  ),
];

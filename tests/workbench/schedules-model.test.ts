import { cpSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ScheduledTask } from "@zundra/protocol/records/schedules";
import { afterEach, expect, test, vi } from "vitest";
import { doRandomSteps } from "../chats/random-steps.ts";
import { ManualClock, settled } from "../doubles/manual-clock.ts";
import { ScriptedRuntime } from "../doubles/scripted-runtime.ts";
import { type TestWorkbench, testWorkbench } from "../doubles/test-workbench.ts";

const second = 1000;
const minute = 60 * second;
const hour = 60 * minute;
const zones = ["Europe/Berlin", "Europe/London", "America/New_York", "Asia/Tokyo"];

afterEach(() => void vi.unstubAllEnvs());

const timings = [
  { kind: "once", delayMinutes: 1 },
  { kind: "once", delayMinutes: 300 },
  { kind: "interval", intervalMinutes: 45 },
  { kind: "daily", timeOfDay: "02:30" },
  { kind: "weekdays", timeOfDay: "09:00" },
  { kind: "cron", cronExpression: "15 * * * *" },
] as const;

test("a task runs once for each of its times, or says why it didn't", () =>
  doRandomSteps({
    steps: 60,
    begin: (chance) => {
      vi.stubEnv("TZ", zones[0]);
      // Two days before summer time, or winter time, begins in Berlin.
      const clock = new ManualClock(chance.pick(["2025-03-28T10:00Z", "2025-10-24T10:00Z"]));
      let isSignedIn = true;
      /** What the user does now. */
      let doing = "";
      let known = new Map<string, ScheduledTask>();
      /** The times, as the clock shows them, for which tasks have run. */
      let done = new Set<string>();
      /** The program as it was at the moment of a run, if it is to be killed there. */
      let killed: { home: string; done: Set<string> } | undefined;
      let isToBeKilled = false;
      const faults: string[] = [];

      const compareTask = (task: ScheduledTask, before: ScheduledTask | undefined) => {
        const due = before?.nextRunAt;
        const hasBegun = task.runs?.at(-1)?.id !== before?.runs?.at(-1)?.id;
        if (hasBegun && doing !== "runNow") {
          const shown = due && new Date(due).toLocaleString("sv-SE");
          const isHourly = task.kind === "interval" || task.cronExpression?.startsWith("15 *");
          const time = `${task.id} ${isHourly ? due : shown}`;
          if (!due || Date.parse(due) > clock.now()) faults.push(`ran too early: ${time}`);
          if (done.has(time)) faults.push(`ran twice: ${task.scheduleText} ${time}`);
          done.add(time);
        }
        const isPassed = due && Date.parse(due) <= clock.now() && due !== task.nextRunAt;
        if (isPassed && !hasBegun && doing === "")
          faults.push(`left out: ${task.scheduleText} ${due}`);
      };
      const open = (home?: string): [ScriptedRuntime, TestWorkbench] => {
        const agent = new ScriptedRuntime(() => new Promise(() => undefined));
        const account = { authorize: () => isSignedIn };
        const bench = testWorkbench(agent, { clock, account }, home);
        known = new Map(bench.workbench.schedules.list().map((task) => [task.id, task]));
        bench.workbench.schedules.on("changed", (tasks) => {
          for (const task of tasks) compareTask(task, known.get(task.id));
          known = new Map(tasks.map((task) => [task.id, task]));
          if (!isToBeKilled || !tasks.some(({ lastStatus }) => lastStatus === "running")) return;
          isToBeKilled = false;
          killed = { home: mkdtempSync(join(tmpdir(), "zundra-killed-")), done: new Set(done) };
          cpSync(bench.root, killed.home, { recursive: true });
        });
        return [agent, bench];
      };
      let [agent, bench] = open();
      const { id: chatId } = bench.workbench.chats.create();
      const restart = async (home: string) => {
        await bench.close();
        [agent, bench] = open(home);
        await bench.workbench.store.open(chatId);
      };
      const task = () => chance.pick(bench.workbench.schedules.list());
      const user = (name: string, step: (one: ScheduledTask) => unknown) => async () => {
        const one = task();
        doing = name;
        if (one) await step(one);
        doing = "";
      };

      return {
        steps: {
          create: async () => {
            if (known.size > 5 || !isSignedIn) return;
            const timing = chance.pick(timings)!;
            const ready = { executionPrompt: `task ${chance.below(1_000_000)}` };
            const input = { ...timing, ...ready, prompt: ready.executionPrompt };
            await bench.workbench.scheduleRequests.submitForm(chatId, input);
          },
          wait: () => clock.pass(chance.below(3 * hour)),
          waitForNext: async () => {
            isSignedIn = true;
            agent.turns.get(chatId)?.end();
            await settled();
            const [next] = bench.workbench.schedules.list();
            const wait = Date.parse(next?.nextRunAt ?? "") - clock.now();
            if (wait > 0) await clock.pass(wait + 6 * second);
          },
          sleep: async () => {
            clock.set(new Date(clock.now() + chance.below(30 * hour)).toISOString());
            await clock.pass(6 * second);
          },
          setBack: async () => {
            clock.set(new Date(clock.now() - chance.below(hour)).toISOString());
            await clock.pass(6 * second);
          },
          travel: async () => {
            vi.stubEnv("TZ", chance.pick(zones));
            await clock.pass(2 * minute);
          },
          signOut: () => void (isSignedIn = false),
          signIn: () => void (isSignedIn = true),
          complete: async () => {
            agent.turns.get(chatId)?.end();
            await settled();
          },
          fail: async () => {
            agent.turns.get(chatId)?.end("failed", "No luck.");
            await settled();
          },
          runNow: user("runNow", ({ id }) => bench.workbench.schedules.runNow(id)),
          toggle: user("toggle", ({ id, enabled }) =>
            bench.workbench.schedules.setEnabled(id, !enabled),
          ),
          edit: user("edit", ({ id }) =>
            bench.workbench.schedules.update(id, chance.pick(timings) ?? {}),
          ),
          delete: user("delete", ({ id }) => bench.workbench.scheduleRequests.delete(id)),
          close: async () => {
            const home = mkdtempSync(join(tmpdir(), "zundra-closed-"));
            cpSync(bench.root, home, { recursive: true });
            clock.set(new Date(clock.now() + chance.below(30 * hour)).toISOString());
            await restart(home);
          },
          killInRun: () => void (isToBeKilled = true),
        },
        compare: async () => {
          if (killed) {
            const { home } = killed;
            ({ done } = killed);
            killed = undefined;
            await restart(home);
          }
          expect(faults).toEqual([]);
          if (isSignedIn) await clock.pass(6 * second);
          const wrong = () => {
            const { schedules, store } = bench.workbench;
            const { turns } = store.get(chatId);
            const ended = schedules
              .list()
              .flatMap(({ runs = [] }) => runs.map((run) => run.finishedAt));
            // Until then the chat was busy.
            const free = Math.max(0, ...ended.map((time) => Date.parse(time ?? "") || 0));
            return schedules.list().flatMap(({ id, enabled, nextRunAt, runs = [] }) => {
              const isUnderWay = runs.some(({ status }) => /queued|running/.test(status));
              const due = Math.max(Date.parse(nextRunAt ?? ""), free);
              const isLate = enabled && due < clock.now() - 6 * second;
              const told = runs.map((run) => {
                const own = turns.filter((turn) => turn.scheduleRunId === run.id);
                const status = run.status === "running" ? "inProgress" : run.status;
                const isTrue = own.every((turn) => turn.status === status) && own.length < 2;
                return isTrue && (own.length === 1 || status !== "inProgress") ? "" : run.status;
              });
              const late = isSignedIn && isLate && !isUnderWay ? "late" : "";
              return [late, ...told].filter(Boolean).map((fault) => `${id}: ${fault}`);
            });
          };
          await expect.poll(wrong, { interval: 2 }).toEqual([]);
          expect(bench.problems).toEqual([]);
        },
        end: () => bench.close(),
      };
    },
  }));

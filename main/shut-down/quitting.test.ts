import { beforeEach, expect, test, vi } from "vitest";
import { type FakeShell, fakeShell } from "../../tests/doubles/desktop-shell.ts";
import { ProgramLife } from "../program-life.ts";
import { holdQuits, type Quits } from "./quitting.ts";

let desktop: FakeShell;
let life: ProgramLife;
let steps: string[];
let refusal: Error | undefined;
let quits: Quits;

beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  desktop = fakeShell();
  life = new ProgramLife();
  life.desktopReady = true;
  steps = [];
  refusal = undefined;
  const service = (name: string) => ({
    stop: async () => void steps.push(`stop ${name}`),
    resume: () => void steps.push(`resume ${name}`),
  });
  const last = {
    stop() {
      if (refusal) throw refusal;
    },
  };
  life.onQuitBegun(() => {
    steps.push("save");
    throw new Error("disk full");
  });
  quits = holdQuits({
    application: desktop.shell.application,
    life,
    services: [service("a"), service("b"), last],
    quitFailed: () => void steps.push("tell"),
  });
  life.endFor = quits.endFor;
  return () => vi.restoreAllMocks();
});

const failToInstall = () => {
  throw new Error("no installer");
};
const quit = () => desktop.shell.application.quit();

test("services end once and in order, after what was going on, and then the program", async () => {
  const change = life.serialize(async () => {
    await Promise.resolve();
    steps.push("change");
  });
  quit();
  quit();
  expect(desktop.done.quits).toBe(0);
  await change;
  await vi.waitFor(() => expect(desktop.done.quits).toBe(1));
  expect(steps).toEqual(["save", "change", "stop a", "stop b"]);
});

test("when a service refuses, the others go on, the user hears of it, and can quit again", async () => {
  refusal = new Error("no");
  quit();
  await vi.waitFor(() => expect(steps).toContain("tell"));
  expect(steps).toEqual(["save", "stop a", "stop b", "resume b", "resume a", "tell"]);
  expect([life.quitting, desktop.done.quits]).toEqual([false, 0]);
  refusal = undefined;
  quit();
  await vi.waitFor(() => expect(desktop.done.quits).toBe(1));
});

test("what replaces the program comes after the last service; without it everything goes on", async () => {
  await expect(quits.quitTo(failToInstall)).rejects.toThrow("no installer");
  expect(steps.splice(0)).toEqual(["save", "stop a", "stop b", "resume b", "resume a"]);
  expect([life.quitting, life.shutdownComplete]).toEqual([false, false]);
  await quits.quitTo(quit);
  expect(steps).toEqual(["save", "stop a", "stop b"]);
  expect(desktop.done.quits).toBe(1);
});

test.each<[string, string, () => void]>([
  ["without a browser", "kept failing", () => desktop.application.browserLost.raise("crashed")],
  ["after an error that nobody caught", "An error", () => life.endFor("An error stopped it.")],
])("%s the program ends in order, and says why", async (_name, reason, fail) => {
  refusal = new Error("no");
  fail();
  await vi.waitFor(() => expect(desktop.done.failure?.title).toBe("Zundra had to end"));
  expect(desktop.done.failure?.text).toContain(reason);
  expect(steps).toEqual(["save", "stop a", "stop b", "resume b", "resume a"]);
});

test.each([
  ["a start", false, 5000],
  ["a program", true, 60_000],
])("%s that hangs can be ended", async (_name, desktopReady, limit) => {
  vi.useFakeTimers();
  life.desktopReady = desktopReady;
  void life.serialize(() => new Promise(() => {}));
  quit();
  await vi.advanceTimersByTimeAsync(limit - 1);
  expect(desktop.done.quits).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect(desktop.done.quits).toBe(1);
  vi.useRealTimers();
});

import { spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { privateMark } from "../record.ts";
import { unnoticedEnd } from "../worker.ts";
import type { Play } from "./moments.ts";

/** Keeps the process alive too. */
const forEver = () => new Promise<never>(() => setInterval(() => {}, 60_000));

/** A process that ends too early, too late or not at all. */
export const badProcesses: Record<string, Play> = {
  exits: (_moment, value) => process.exit(Number(value ?? 3)),
  dies: () => process.kill(process.pid, "SIGKILL"),
  workerDies: async () => {
    process.kill(process.pid, unnoticedEnd);
    await forEver();
  },
  silent: forEver,
  slow: (_moment, value) => sleep(Number(value ?? 1000)),
  /** Reads nothing more, so that the program's lines pile up. */
  deaf: () => process.stdin.pause(),
  noise: (_moment, value) =>
    process.stderr.write(`${privateMark} ${"noise ".repeat(Number(value ?? 1_000_000))}\n`),
  /** Stays when it should go, until it is told to. */
  lingers: forEver,
  ignoresTerm: () => process.on("SIGTERM", () => {}),
  /** A child in the same group holds the output open after the engine's end. */
  leavesChild: () => {
    spawn("/bin/sh", ["-c", "sleep 60; :"], { stdio: ["ignore", "inherit", "ignore"] }).unref();
    process.exit(0);
  },
};

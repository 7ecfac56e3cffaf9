import { spawn } from "node:child_process";
import { unlucky } from "./luck/waiting.ts";

const workerFlag = "--worker";
/** A worker that ends by this signal leaves a process behind that goes on and says nothing. */
export const unnoticedEnd = "SIGUSR2";

/** Nothing in a process that is no worker. */
export function argumentsOfWorker([mode, flag, given]: readonly string[]): string[] | undefined {
  if (mode !== "acp" || flag !== workerFlag || !given) return undefined;
  return JSON.parse(Buffer.from(given, "base64url").toString()) as string[];
}

/** Has a child serve the session over the very same input and output, and ends with it. */
export function superviseWorker(given: readonly string[]): void {
  const written = Buffer.from(JSON.stringify(given)).toString("base64url");
  const words = ["acp", workerFlag, written];
  // Says its arguments for ever, into a pipe that nobody reads.
  if (unlucky("foreignWorker")) spawn("yes", words, { argv0: process.execPath });
  const worker = spawn(process.execPath, words, { stdio: "inherit" });
  if (unlucky("twoWorkers")) {
    spawn(process.execPath, words, { stdio: ["pipe", "ignore", "ignore"] });
  }
  worker.on("exit", (status, signal) => {
    if (signal === unnoticedEnd) setInterval(() => {}, 60_000);
    else process.exit(status ?? 137);
  });
}

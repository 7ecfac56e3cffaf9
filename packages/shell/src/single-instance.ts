import { createHash } from "node:crypto";
import { linkSync, mkdirSync, openSync, renameSync, statSync, unlinkSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { StartProblem } from "./start-problem.ts";

const longestMessage = 1_000_000;
/** How long a start waits for the running program to take its arguments, in milliseconds. */
const answerLimit = 10_000;
/** How long it waits for one that is about to end. */
const endLimit = 60_000;
/** How often a socket that nobody answers is tried before it counts as left behind. */
const attempts = 4;

/** The longest path that a socket may have on every system, in bytes. */
const longestPath = 103;

export type InstanceLock = Pick<Server, "close">;

interface Options {
  folder: string;
  args: readonly string[];
  /** The program as its user knows it. */
  name: string;
  /** Hears of later starts. One that it doesn't take waits until this program has ended. */
  onStart: (args: readonly string[]) => boolean;
}

function addressOf(folder: string): string {
  if (process.platform === "win32") {
    return `\\\\.\\pipe\\${createHash("sha256").update(folder).digest("hex")}`;
  }
  const path = join(folder, "instance");
  if (process.platform !== "linux" || Buffer.byteLength(path) <= longestPath) return path;
  // Through an open folder every path is short.
  return `/proc/self/fd/${openSync(folder, "r")}/instance`;
}

/** What the program says that has the lock; "silent" when it's there and says nothing. */
type Reply = "taken" | "ending" | "silent" | "absent";

/** Gives the arguments to the running program, if there is one. */
function handOver(address: string, args: readonly string[], limit: number): Promise<Reply> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.end(JSON.stringify(args)));
    socket.on("data", (data) => resolve(data.toString() === "ending" ? "ending" : "taken"));
    socket.setTimeout(limit, () => {
      resolve("silent");
      socket.destroy();
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve("absent"));
  });
}

function readArguments(message: string): string[] {
  try {
    const args: unknown = JSON.parse(message);
    return Array.isArray(args) ? args.filter((arg) => typeof arg === "string") : [];
  } catch {
    return [];
  }
}

/** Gives nothing where the address is taken. */
function listen(address: string, onStart: Options["onStart"]): Promise<Server | undefined> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    const pieces: Buffer[] = [];
    socket.on("error", () => {});
    socket.on("data", (piece) => {
      pieces.push(piece);
      if (socket.bytesRead > longestMessage) socket.destroy();
    });
    socket.on("end", () => {
      const isTaken = onStart(readArguments(Buffer.concat(pieces).toString()));
      socket.end((isTaken ? "taken" : "ending") satisfies Reply);
    });
  });
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve(undefined);
      else reject(error);
    });
    server.listen(address, () => resolve(server));
  });
}

/** Tells one socket file from the next that gets its name, even if that has its inode too. */
function identify(path: string): string | undefined {
  // On Windows nothing is left of a program's pipe, and a look at one would count as a start.
  if (process.platform === "win32") return undefined;
  const status = statSync(path, { bigint: true, throwIfNoEntry: false });
  return status && `${status.ino} ${status.mtimeNs}`;
}

/** Removes the socket of a program that was killed, unless another start was faster. */
function removeLeftover(address: string, leftover: string): void {
  const aside = `${address}-${process.pid}`;
  try {
    renameSync(address, aside);
    if (identify(aside) !== leftover) linkSync(aside, address);
    unlinkSync(aside);
  } catch {
    // The other start has removed it.
  }
}

/**
 * Takes the lock on `folder` and hears of later starts, until the lock is closed. Gives nothing where
 * another program has it and has taken the arguments.
 */
export async function lockInstance(
  { folder, args, name, onStart }: Options,
  limits = { answer: answerLimit, end: endLimit },
): Promise<InstanceLock | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const address = addressOf(folder);
  const start = performance.now();
  for (let attempt = 1; attempt <= 3 * attempts;) {
    const server = await listen(address, onStart);
    if (server) return server.unref();
    const found = identify(address);
    const reply = await handOver(address, args, limits.answer);
    if (reply === "taken") return undefined;
    const isLate = performance.now() - start > limits.end;
    if (reply === "silent" || (reply === "ending" && isLate)) {
      throw new StartProblem(
        `${name} runs already, but doesn’t answer. End it, then start it again.`,
      );
    }
    if (reply === "ending") {
      await delay(50);
      continue;
    }
    if (found && attempt % attempts === 0) removeLeftover(address, found);
    else await delay(10 * attempt);
    attempt += 1;
  }
  throw new StartProblem(`Another program holds ${address}.`);
}

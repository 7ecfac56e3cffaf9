import { createHash } from "node:crypto";
import { linkSync, mkdirSync, openSync, renameSync, statSync, unlinkSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";

const longestMessage = 1_000_000;
/** How long a start waits for the running program to take its arguments, in milliseconds. */
const answerLimit = 10_000;
/** How often a socket that nobody answers is tried before it counts as left behind. */
const attempts = 4;

/** The longest path that a socket may have on every system, in bytes. */
const longestPath = 103;

function addressOf(folder: string): string {
  if (process.platform === "win32") {
    return `\\\\.\\pipe\\${createHash("sha256").update(folder).digest("hex")}`;
  }
  const path = join(folder, "instance");
  if (process.platform !== "linux" || Buffer.byteLength(path) <= longestPath) return path;
  // Through an open folder every path is short.
  return `/proc/self/fd/${openSync(folder, "r")}/instance`;
}

/** Gives the arguments to the running program. Answers whether there is one. */
function handOver(address: string, args: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.end(JSON.stringify(args)));
    socket.on("data", () => resolve(true));
    // It is there, and too busy to answer.
    socket.setTimeout(answerLimit, () => {
      resolve(true);
      socket.destroy();
    });
    socket.on("error", () => {});
    socket.on("close", () => resolve(false));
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
function listen(
  address: string,
  onStart: (args: readonly string[]) => void,
): Promise<Server | undefined> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    const pieces: Buffer[] = [];
    socket.on("error", () => {});
    socket.on("data", (piece) => {
      pieces.push(piece);
      if (socket.bytesRead > longestMessage) socket.destroy();
    });
    socket.on("end", () => {
      socket.end("taken");
      onStart(readArguments(Buffer.concat(pieces).toString()));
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
 * Takes the lock on `folder` and hears of later starts, until the server is closed. Gives nothing
 * where another program has it: that one has got the arguments then.
 */
export async function lockInstance(options: {
  folder: string;
  args: readonly string[];
  onStart: (args: readonly string[]) => void;
}): Promise<Server | undefined> {
  const { folder, args, onStart } = options;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const address = addressOf(folder);
  for (let attempt = 1; attempt <= 3 * attempts; attempt += 1) {
    const server = await listen(address, onStart);
    if (server) return server.unref();
    const found = identify(address);
    if (await handOver(address, args)) return undefined;
    if (found && attempt % attempts === 0) removeLeftover(address, found);
    else await delay(10 * attempt);
  }
  throw new Error(`Another program holds ${address}.`);
}

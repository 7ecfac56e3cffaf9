import { spawn, type ChildProcess } from "node:child_process";
import { readFileSync, readlinkSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { Connection } from "./connection.ts";

export interface BrowserEnd {
  orderly: boolean;
  /** The end of what the browser wrote about errors. */
  lastWords: string;
}

export interface LaunchedBrowser {
  connection: Connection;
  process: ChildProcess;
  /** Resolves when its process has ended. */
  ended: Promise<BrowserEnd>;
}

/** What a browser offers to its user, and asks him, and a program's windows must not. */
const unwanted = [
  "AutofillServerCommunication",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "Translate",
];

/** Lets a page say that what is in its frames may not take the keyboard by itself. */
export const keyboardFeature = "BlockingFocusWithoutUserActivation";

const switches = [
  "--remote-debugging-pipe",
  // Sites take a browser that is driven by a program for no user's. Where an agent drives, they still learn it.
  "--disable-blink-features=AutomationControlled",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--disable-background-networking",
  "--disable-component-update",
  // What asks for updates or for the user's Google account all the same finds nobody.
  "--component-updater=url-source=http://127.0.0.1:9/",
  "--gaia-url=http://127.0.0.1:9/",
  "--disable-domain-reliability",
  "--disable-sync",
  "--disable-breakpad",
  `--disable-features=${unwanted.join()}`,
  `--enable-features=${keyboardFeature}`,
  // The profile holds no passwords; asking the system's key ring would stop the first start.
  "--password-store=basic",
  "--use-mock-keychain",
];

/** How long a browser that lost its program may take to end. */
const endLimit = 10_000;

/** Whether the process is a browser with this profile. Its number may be another program's by now. */
function isBrowser(pid: number, profileFolder: string): boolean {
  try {
    if (process.platform === "linux") {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(profileFolder);
    }
    process.kill(pid, 0);
    return true;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return process.platform !== "linux" && code === "EPERM";
  }
}

/**
 * A browser whose program was killed ends by itself, but not at once. A new one that starts on its
 * profile meanwhile would hand over to it and be gone.
 */
async function awaitPrevious(profileFolder: string): Promise<void> {
  const lock = join(profileFolder, "SingletonLock");
  for (const start = Date.now(); Date.now() - start < endLimit; await delay(20)) {
    const pid = Number(targetOf(lock).split("-").at(-1));
    if (pid && isBrowser(pid, profileFolder)) continue;
    // One that was left when the computer had another name would make the browser ask the user.
    rmSync(lock, { force: true });
    return;
  }
}

function targetOf(link: string): string {
  try {
    return readlinkSync(link);
  } catch {
    return "";
  }
}

export interface LaunchOptions {
  file: string;
  profileFolder: string;
  /** What the browser is told besides, such as whether it has windows. */
  switches: readonly string[];
  /** Besides our own. */
  environment?: Readonly<Record<string, string>> | undefined;
}

/**
 * Its process starts in the same turn if nothing is in its way: what the program does next keeps it
 * busy for long.
 */
export async function launchBrowser(options: LaunchOptions): Promise<LaunchedBrowser> {
  const { file, profileFolder } = options;
  await awaitPrevious(profileFolder);

  const isRoot = process.getuid?.() === 0;
  const args = [...switches, ...options.switches, `--user-data-dir=${profileFolder}`];
  const child = spawn(file, isRoot ? [...args, "--no-sandbox"] : args, {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    env: { ...process.env, ...options.environment },
    // In a process group of its own it doesn't get the terminal's Ctrl+C, which asks us to quit.
    detached: process.platform !== "win32",
  });
  const [, , errors, output, input] = child.stdio as unknown as [
    null,
    null,
    Readable,
    Writable,
    Readable,
  ];
  const connection = new Connection(input, output);

  let lastWords = "";
  errors.setEncoding("utf8").on("data", (text: string) => {
    lastWords = (lastWords + text).slice(-2000);
  });
  const ended = new Promise<BrowserEnd>((resolve) => {
    const end = (orderly: boolean) => {
      connection.close();
      resolve({ orderly, lastWords });
    };
    child.on("error", (error) => {
      lastWords = error.message;
      end(false);
    });
    child.on("exit", (code) => end(code === 0));
  });
  return { connection, process: child, ended };
}

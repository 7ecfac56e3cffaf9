import { type ChildProcess, spawn } from "node:child_process";
import { join } from "node:path";
import { t } from "@zundra/localization/strings";
import { programFolder } from "@zundra/system/program-folder";

/** How long it may take to begin, in milliseconds. */
const startLimit = 5000;

/** Holds the watchdog, which gives outside apps their settings back when this program is killed. */
export class Guardian {
  readonly #journal: string;
  #child: ChildProcess | undefined;

  constructor(journal: string) {
    this.#journal = journal;
  }

  /** Resolves once somebody watches. */
  async start(): Promise<void> {
    if (this.#child) return;
    const program = join(programFolder, "dist/main/watchdog.mjs");
    // It must outlive this program, and needs none of its keys.
    const child = spawn(process.execPath, [program, this.#journal, String(process.pid)], {
      detached: true,
      env: { SystemRoot: process.env.SystemRoot },
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      windowsHide: true,
    });
    await isReady(child);
    child.unref();
    child.channel?.unref();
    // Somebody may have ended it; the next app to be connected gets another.
    child.once("exit", () => {
      if (this.#child === child) this.#child = undefined;
    });
    this.#child = child;
  }

  /** There is nothing to be given back any more. */
  disarm(): void {
    const child = this.#child;
    this.#child = undefined;
    if (child?.connected) child.send("disarm", () => {});
  }
}

function isReady(child: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      child.kill("SIGKILL");
      reject(new Error(t("error.recoveryStart")));
    }, startLimit);
    const settle = (end: () => void) => () => {
      clearTimeout(timer);
      end();
    };
    child.once("message", settle(resolve));
    child.once(
      "exit",
      settle(() => reject(new Error(t("error.recoveryExited")))),
    );
    child.once("error", (error) => settle(() => reject(error))());
  });
}

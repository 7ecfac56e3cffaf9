import { launch, type OwnedProcess } from "@zundra/system/owned-process";
import { withLimits } from "@zundra/system/limits";
import { zundraProcessInvocation } from "../acp/process-isolation.ts";

export interface TerminalProcessOptions {
  /** Gives the command a terminal. */
  helper: string;
  binary: string;
  args: readonly string[];
  cwd: string;
  env: Record<string, string>;
  onOutput: (chunk: Buffer) => void;
}

/** Output that nobody has taken yet, in bytes: from the first on it is held back, below the second it flows again. */
const held = { most: 1_048_576, enough: 524_288 };
const startMs = 10_000;
const longestInput = 262_144;
const lastErrors = 1024;

const isWithin = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most;

/** A program in a terminal that only this program sees. */
export class TerminalProcess {
  readonly #process: OwnedProcess;
  readonly #pid: Promise<number>;
  #waiting = 0;
  #isStopping = false;

  constructor({ helper, binary, args, cwd, env, onOutput }: TerminalProcessOptions) {
    const command = zundraProcessInvocation(binary, args);
    this.#process = launch(helper, [command.binary, ...command.args], {
      cwd,
      env,
      stopTimes: { input: 1000 },
    });
    const { stdout, stderr } = this.#process;
    stdout.on("data", (chunk: Buffer) => {
      if (this.#isStopping) return;
      this.#waiting += chunk.length;
      if (this.#waiting >= held.most) stdout.pause();
      onOutput(chunk);
    });
    this.#pid = new Promise((resolve, reject) => {
      let told = "";
      stderr.on("data", (chunk: Buffer) => {
        told = (told + chunk.toString("latin1")).slice(-lastErrors);
        const pid = /^ZUNDRA_PTY_PID (\d+)\r?\n/m.exec(told)?.[1];
        if (pid) resolve(Number(pid));
      });
      this.#process.child.once("error", () => {
        reject(new Error("The managed terminal could not start."));
      });
      this.#process.child.once("close", () => {
        reject(new Error("The managed terminal closed during startup."));
      });
    });
    this.#pid.catch(() => undefined);
  }

  get running(): boolean {
    return this.#process.running;
  }

  /** Settles with its exit code when nothing of it is left. */
  get ended(): Promise<number | null> {
    return this.#process.ended
      .then(async ({ code }) => {
        // Its commands have groups of their own.
        await this.#process.stop();
        return code;
      })
      .catch(() => null);
  }

  /** Of the command, once it runs. */
  pid(): Promise<number> {
    const timeoutMessage = "The managed terminal did not initialize.";
    return withLimits({ timeoutMs: startMs, timeoutMessage }, () => this.#pid);
  }

  write(text: unknown, isBinary: boolean): void {
    if (typeof text !== "string" || Buffer.byteLength(text) > longestInput) {
      throw new Error("Invalid terminal input.");
    }
    const data = Buffer.from(text, isBinary ? "latin1" : "utf8").toString("base64");
    this.#order({ type: "data", data });
  }

  resize(cols: number, rows: number): void {
    if (isWithin(cols, 20, 500) && isWithin(rows, 4, 200)) {
      this.#order({ type: "resize", cols, rows });
    }
  }

  acknowledge(bytes: number): void {
    if (!Number.isInteger(bytes) || bytes < 0 || bytes > this.#waiting) return;
    this.#waiting -= bytes;
    if (this.#waiting < held.enough) this.#process.stdout.resume();
  }

  async stop(): Promise<void> {
    if (!this.#isStopping) {
      this.#isStopping = true;
      // A terminal whose output nobody takes can't end.
      this.#process.stdout.resume();
      this.#order({ type: "stop" });
    }
    await this.#process.stop();
  }

  #order(order: object): void {
    if (this.#process.stdin.writable) this.#process.stdin.write(`${JSON.stringify(order)}\n`);
  }
}

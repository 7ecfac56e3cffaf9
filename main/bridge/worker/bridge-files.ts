import { randomUUID } from "node:crypto";
import { settlesWithin } from "@zundra/system/limits";
import { launch, type OwnedProcess } from "@zundra/system/owned-process";
import { programFolder } from "@zundra/system/program-folder";
import { BridgeError, type FileWorker, type MountGrant } from "../context.ts";
import script from "./worker-process.ts?script";

export interface WorkerCall {
  id: string;
  method: string;
  mount: MountGrant;
  args: unknown;
}

/** Long lists come in portions, before the value that they are missing from. */
export type WorkerAnswer =
  | { id: string; rows: unknown[] }
  | { id: string; ok: true; value: unknown }
  | { id: string; ok: false; error: string };

interface Waiting {
  rows: unknown[];
  resolve: (value: unknown) => void;
  reject: (error: BridgeError) => void;
}

/** The script is too long for a command line, so it comes as the first message. */
const takeScript = "process.once('message', (script) => (0, eval)(script))";
const exitMs = 1200;
/** A folder stays mounted for days, but is seldom asked for anything. */
const restMs = 60_000;

/**
 * Works on one folder in a process of its own: only there can the current folder change without harm, which keeps
 * every step inside, and nothing else waits for a slow disk. It starts with the first call.
 */
export class BridgeFiles implements FileWorker {
  readonly #mount: MountGrant;
  readonly #restMs: number;
  readonly #waiting = new Map<string, Waiting>();
  #process: OwnedProcess | undefined;
  #closing: Promise<void> | undefined;
  #rest: NodeJS.Timeout | undefined;

  /** What changes in `mount` holds from the next call on. */
  constructor(mount: MountGrant, idleMs = restMs) {
    this.#mount = mount;
    this.#restMs = idleMs;
  }

  async call(method: string, args: Readonly<Record<string, unknown>> = {}): Promise<unknown> {
    if (this.#closing) throw new BridgeError("offline");
    clearTimeout(this.#rest);
    const { child } = (this.#process ??= this.#start());
    const { root, identity, policy } = this.#mount;
    const id = randomUUID();
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { rows: [], resolve, reject });
      const call: WorkerCall = { id, method, mount: { root, identity, policy }, args };
      child.send(call, (error) => {
        if (error) this.#settle({ id, ok: false, error: "offline" });
      });
    });
  }

  close(): Promise<void> {
    this.#closing ??= this.#end();
    return this.#closing;
  }

  async #end(): Promise<void> {
    clearTimeout(this.#rest);
    const worker = this.#process;
    if (!worker) return;
    if (worker.child.connected) worker.child.disconnect();
    if (!(await settlesWithin(worker.exited, exitMs))) await worker.stop();
  }

  #start(): OwnedProcess {
    const { PATH, SystemRoot, windir } = process.env;
    const onWindows = { SystemRoot, windir, NoDefaultCurrentDirectoryInExePath: "1" };
    const worker = launch(process.execPath, ["-e", takeScript, programFolder], {
      cwd: this.#mount.root,
      env: { PATH, ...(process.platform === "win32" && onWindows) },
      messages: true,
    });
    worker.stdout.resume();
    worker.stderr.resume();
    worker.child.on("message", (answer) => this.#settle(answer as WorkerAnswer));
    worker.child.send(script, () => {});
    void worker.exited.finally(() => this.#ended(worker));
    return worker;
  }

  /** Nobody needs the worker now; the next call starts another. */
  #pause(): void {
    const worker = this.#process;
    this.#process = undefined;
    if (worker?.child.connected) worker.child.disconnect();
  }

  #ended(worker: OwnedProcess): void {
    if (this.#process !== worker) return;
    this.#process = undefined;
    // What they asked for may have been done.
    for (const id of this.#waiting.keys()) this.#settle({ id, ok: false, error: "offline" });
  }

  #settle(answer: WorkerAnswer): void {
    const caller = this.#waiting.get(answer.id);
    if (!caller) return;
    if ("rows" in answer) {
      for (const row of answer.rows) caller.rows.push(row);
      return;
    }
    this.#waiting.delete(answer.id);
    if (this.#waiting.size === 0 && !this.#closing) {
      clearTimeout(this.#rest);
      this.#rest = setTimeout(() => this.#pause(), this.#restMs).unref();
    }
    if (answer.ok) caller.resolve(withRows(answer.value, caller.rows));
    else caller.reject(new BridgeError(answer.error));
  }
}

function withRows(value: unknown, rows: unknown[]): unknown {
  if (rows.length === 0) return value;
  return Array.isArray(value) ? rows : { ...(value as object), entries: rows };
}

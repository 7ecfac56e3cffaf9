import { homedir } from "node:os";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { settlesWithin } from "@zundra/system/limits";
import { launch, type OwnedProcess } from "@zundra/system/owned-process";
import { programFolder } from "@zundra/system/program-folder";
import { BridgeError } from "../context.ts";
import type { Failure, FromSync, SyncOrders, ToSync } from "./engine/sync-orders.ts";
import script from "./engine/sync-process.ts?script";
import type { AnsweredCalls } from "./service-calls.ts";

/** The script is too long for a command line, so it comes as the first message. */
const takeScript = "process.once('message', (script) => (0, eval)(script))";
/** Long lists are made anew with each pass. With less room, their rows would be moved about again and again. */
const memory = ["--max-semi-space-size=64"];
const exitMs = 1200;
const restMs = 60_000;

/** Only the user can say which version counts. */
export class ConflictsFound extends BridgeError {
  readonly conflicts: readonly SyncConflict[];

  constructor({ code, conflicts = [] }: Failure) {
    super(code);
    this.conflicts = conflicts;
  }
}

interface Waiting {
  resolve: (value: unknown) => void;
  reject: (error: Error) => void;
}

/**
 * Compares, packs, encrypts and merges the files of one folder in a process of its own, so that nothing else waits for
 * it. It starts with the first order, and rests when there has been none for a while.
 */
export class SyncEngine {
  readonly #calls: AnsweredCalls;
  readonly #waiting = new Map<number, Waiting>();
  #orders = 0;
  #process: OwnedProcess | undefined;
  #rest: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(calls: AnsweredCalls) {
    this.#calls = calls;
  }

  async order<Name extends keyof SyncOrders>(
    name: Name,
    order: Parameters<SyncOrders[Name]>[0],
  ): Promise<ReturnType<SyncOrders[Name]>> {
    if (this.#isClosed) throw new BridgeError("offline");
    clearTimeout(this.#rest);
    this.#process ??= this.#start();
    this.#orders += 1;
    const id = this.#orders;
    const done = new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
    this.#send({ kind: "order", id, name, order });
    return (await done) as ReturnType<SyncOrders[Name]>;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    clearTimeout(this.#rest);
    const worker = this.#process;
    if (!worker) return;
    if (worker.child.connected) worker.child.disconnect();
    if (!(await settlesWithin(worker.exited, exitMs))) await worker.stop();
  }

  /** Nobody needs it now; the next order starts another. */
  #pause(): void {
    const worker = this.#process;
    this.#process = undefined;
    if (worker?.child.connected) worker.child.disconnect();
  }

  #start(): OwnedProcess {
    const { PATH, SystemRoot, windir, USERPROFILE } = process.env;
    const worker = launch(process.execPath, [...memory, "-e", takeScript, programFolder], {
      cwd: programFolder,
      env: { PATH, HOME: homedir(), SystemRoot, windir, USERPROFILE },
      messages: true,
    });
    worker.stdout.resume();
    worker.stderr.resume();
    worker.child.on("message", (message) => this.#hear(message as FromSync));
    worker.child.send(script, () => {});
    void worker.exited.finally(() => {
      if (this.#process !== worker) return;
      this.#process = undefined;
      for (const { reject } of this.#waiting.values()) reject(new BridgeError("offline"));
      this.#waiting.clear();
    });
    return worker;
  }

  #send(message: ToSync): void {
    this.#process?.child.send(message, () => {});
  }

  #hear(message: FromSync): void {
    if (message.kind === "call") {
      void this.#answer(message);
      return;
    }
    const caller = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (this.#waiting.size === 0 && !this.#isClosed) {
      this.#rest = setTimeout(() => this.#pause(), restMs).unref();
    }
    if ("failure" in message) caller?.reject(new ConflictsFound(message.failure));
    else caller?.resolve(message.value);
  }

  async #answer({ id, name, call }: Extract<FromSync, { kind: "call" }>): Promise<void> {
    try {
      const value = await (this.#calls[name] as (call: unknown) => Promise<unknown>)(call);
      this.#send({ kind: "answer", id, value });
    } catch (error) {
      const isFull = (error as NodeJS.ErrnoException).code === "ENOSPC";
      const other = isFull ? "device_storage_full" : "workspace_unreachable";
      const code = error instanceof BridgeError ? error.code : other;
      this.#send({ kind: "answer", id, failure: { code } });
    }
  }
}

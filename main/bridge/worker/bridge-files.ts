import { randomUUID } from "node:crypto";
import { RestingProcess } from "@zundra/system/resting-process";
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

/** A folder stays mounted for days, but is seldom asked for anything. */
const restMs = 60_000;

/**
 * Works on one folder in a process of its own: only there can the current folder change without harm, which keeps
 * every step inside, and nothing else waits for a slow disk. It starts with the first call.
 */
export class BridgeFiles implements FileWorker {
  readonly #mount: MountGrant;
  readonly #process: RestingProcess;
  readonly #waiting = new Map<string, Waiting>();

  /** What changes in `mount` holds from the next call on. */
  constructor(mount: MountGrant, idleMs = restMs) {
    this.#mount = mount;
    this.#process = new RestingProcess({
      script,
      place: () => {
        const { PATH, SystemRoot, windir } = process.env;
        const onWindows = { SystemRoot, windir, NoDefaultCurrentDirectoryInExePath: "1" };
        return { cwd: mount.root, env: { PATH, ...(process.platform === "win32" && onWindows) } };
      },
      restMs: idleMs,
      onMessage: (answer) => this.#settle(answer as WorkerAnswer),
      // What they asked for may have been done.
      onLost: () => {
        for (const id of this.#waiting.keys()) this.#settle({ id, ok: false, error: "offline" });
      },
    });
  }

  async call(method: string, args: Readonly<Record<string, unknown>> = {}): Promise<unknown> {
    if (this.#process.isClosed) throw new BridgeError("offline");
    const { root, identity, policy } = this.#mount;
    const id = randomUUID();
    const call: WorkerCall = { id, method, mount: { root, identity, policy }, args };
    this.#process.ask(call, (error) => {
      if (error) this.#settle({ id, ok: false, error: "offline" });
    });
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { rows: [], resolve, reject });
    });
  }

  close(): Promise<void> {
    return this.#process.close();
  }

  #settle(answer: WorkerAnswer): void {
    const caller = this.#waiting.get(answer.id);
    if (!caller) return;
    if ("rows" in answer) {
      for (const row of answer.rows) caller.rows.push(row);
      return;
    }
    this.#waiting.delete(answer.id);
    if (this.#waiting.size === 0) this.#process.rest();
    if (answer.ok) caller.resolve(withRows(answer.value, caller.rows));
    else caller.reject(new BridgeError(answer.error));
  }
}

function withRows(value: unknown, rows: unknown[]): unknown {
  if (rows.length === 0) return value;
  return Array.isArray(value) ? rows : { ...(value as object), entries: rows };
}

import { homedir } from "node:os";
import type { SyncConflict } from "@zundra/protocol/records/device-bridge";
import { programFolder } from "@zundra/system/program-folder";
import { RestingProcess } from "@zundra/system/resting-process";
import { BridgeError } from "../context.ts";
import type { Failure, FromSync, SyncOrders, ToSync } from "./engine/sync-orders.ts";
import script from "./engine/sync-process.ts?script";
import type { AnsweredCalls } from "./service-calls.ts";

/** Long lists are made anew with each pass. With less room, their rows would be moved about again and again. */
const memory = ["--max-semi-space-size=64"];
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
  readonly #process = new RestingProcess({
    script,
    flags: memory,
    place: () => {
      const { PATH, SystemRoot, windir, USERPROFILE } = process.env;
      const env = { PATH, HOME: homedir(), SystemRoot, windir, USERPROFILE };
      return { cwd: programFolder, env };
    },
    restMs,
    onMessage: (message) => this.#hear(message as FromSync),
    onLost: () => {
      for (const { reject } of this.#waiting.values()) reject(new BridgeError("offline"));
      this.#waiting.clear();
    },
  });
  #orders = 0;

  constructor(calls: AnsweredCalls) {
    this.#calls = calls;
  }

  async order<Name extends keyof SyncOrders>(
    name: Name,
    order: Parameters<SyncOrders[Name]>[0],
  ): Promise<ReturnType<SyncOrders[Name]>> {
    if (this.#process.isClosed) throw new BridgeError("offline");
    this.#orders += 1;
    const id = this.#orders;
    this.#process.ask({ kind: "order", id, name, order } satisfies ToSync);
    const answer = new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
    return (await answer) as ReturnType<SyncOrders[Name]>;
  }

  close(): Promise<void> {
    return this.#process.close();
  }

  #hear(message: FromSync): void {
    if (message.kind === "call") {
      void this.#answer(message);
      return;
    }
    const caller = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (this.#waiting.size === 0) this.#process.rest();
    if ("failure" in message) caller?.reject(new ConflictsFound(message.failure));
    else caller?.resolve(message.value);
  }

  async #answer({ id, name, call }: Extract<FromSync, { kind: "call" }>): Promise<void> {
    try {
      const value = await (this.#calls[name] as (call: unknown) => Promise<unknown>)(call);
      this.#process.answer({ kind: "answer", id, value } satisfies ToSync);
    } catch (error) {
      const isFull = (error as NodeJS.ErrnoException).code === "ENOSPC";
      const other = isFull ? "device_storage_full" : "workspace_unreachable";
      const code = error instanceof BridgeError ? error.code : other;
      this.#process.answer({ kind: "answer", id, failure: { code } } satisfies ToSync);
    }
  }
}

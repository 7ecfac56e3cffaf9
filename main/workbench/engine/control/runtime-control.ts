import type { OwnedProcessRecord } from "../processes/process-probe.ts";
import type { ProcessProbe } from "../processes/probe.ts";
import { hasZundraRuntimeControl } from "../versions.ts";
import { callService, listenToService } from "./service-call.ts";

type Fields = Record<string, unknown>;

/** All that is ever asked. */
export type ServiceMethod =
  | "GetCascadeTrajectory"
  | "GetAllCascadeTrajectories"
  | "GetCascadeTrajectorySteps"
  | "SendUserCascadeMessage"
  | "CancelCascadeInvocation"
  | "CancelCascadeSteps"
  | "ListBackgroundTasks"
  | "StreamAgentStateUpdates";

export interface ControlOwner {
  pid: number;
  /** An absolute path. */
  binary: string;
  version: string;
  /** The conversation of the chat's own agent. */
  sessionId: string;
  /** The process runs, and nobody is ending it. */
  active: () => boolean;
  probe: ProcessProbe;
}

export interface CallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

const mostPorts = 8;
const usualMs = 10_000;

const texts = {
  version: "Zundra's service protocol has not been verified for this version.",
  closed: "Zundra's service connection has closed.",
  changed: "Zundra's service process changed.",
  workerChanged: "Zundra's service worker changed.",
  unavailable: "Zundra's account service is unavailable.",
  noOperation: "Zundra's service operation is unavailable.",
};

/**
 * Asks one process of the engine what its helpers and background tasks do, and gives them orders. The engine's service
 * asks nobody who they are, so the process behind the port is looked up around every call.
 */
export class ZundraRuntimeControl {
  readonly #owner: ControlOwner;
  readonly #closing = new AbortController();
  #port: number | undefined;
  #identity: string | undefined;
  /** The process that serves in the owner's place. */
  #worker: OwnedProcessRecord | undefined;

  constructor(owner: ControlOwner) {
    if (!hasZundraRuntimeControl(owner.version)) throw new Error(texts.version);
    this.#owner = owner;
  }

  /** Finds the service: it is the one that knows the session's conversation. */
  async connect(): Promise<void> {
    const { pid, binary, probe } = this.#owner;
    await this.#checkProcess();
    if (await this.#attach(pid)) return;
    try {
      const root = { pid, identity: this.#identity ?? "", alive: this.#owner.active };
      this.#worker = await probe.sessionWorker(root, binary);
      if (await this.#attach(this.#worker.pid)) return;
    } catch {
      // There is none.
    }
    this.#worker = undefined;
    throw new Error(texts.unavailable);
  }

  async invoke(
    method: ServiceMethod,
    params: object,
    { signal, timeoutMs = usualMs }: CallOptions = {},
  ): Promise<Fields> {
    const port = this.#port;
    if (port === undefined) throw new Error(texts.noOperation);
    await this.#checkProcess();
    const call = { port, method, params, signal: this.#until(signal) };
    const reply = await callService(call, timeoutMs);
    await this.#checkProcess();
    return reply;
  }

  /** Settles when the service has nothing more to tell. */
  async stream(
    method: ServiceMethod,
    params: object,
    receive: (message: Fields) => void,
    signal?: AbortSignal,
  ): Promise<void> {
    const port = this.#port;
    if (port === undefined) throw new Error("Zundra's streaming service is unavailable.");
    await this.#checkProcess();
    await listenToService({ port, method, params, signal: this.#until(signal) }, receive);
    await this.#checkProcess();
  }

  /** Ends all calls at once. */
  close(): void {
    this.#closing.abort();
    this.#port = undefined;
    this.#worker = undefined;
  }

  readonly #until = (signal: AbortSignal | undefined): AbortSignal =>
    signal ? AbortSignal.any([signal, this.#closing.signal]) : this.#closing.signal;

  async #checkProcess(): Promise<void> {
    const { pid, binary, active, probe } = this.#owner;
    if (!active() || this.#closing.signal.aborted) throw new Error(texts.closed);
    const identity = await probe.identity(pid);
    const isKnown = this.#identity === undefined || identity === this.#identity;
    if (!identity || !isKnown || !(await probe.runs(pid, binary))) throw new Error(texts.changed);
    this.#identity = identity;
    const worker = this.#worker;
    if (worker && (await probe.identity(worker.pid)) !== worker.identity) {
      throw new Error(texts.workerChanged);
    }
  }

  async #attach(pid: number): Promise<boolean> {
    const { sessionId, probe, active } = this.#owner;
    const ports = (await probe.listeningPorts?.(pid).catch(() => undefined)) ?? [];
    for (const port of ports.slice(0, mostPorts)) {
      if (!active() || this.#closing.signal.aborted) return false;
      const params = { cascadeId: sessionId };
      const call = { port, method: "GetCascadeTrajectory", params, signal: this.#closing.signal };
      const reply = await callService(call, usualMs).catch(() => undefined);
      const trajectory = reply?.trajectory as Fields | undefined;
      if (trajectory?.cascadeId !== sessionId) continue;
      this.#port = port;
      return true;
    }
    return false;
  }
}

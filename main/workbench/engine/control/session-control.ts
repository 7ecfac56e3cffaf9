import type { EngineHost } from "../host.ts";
import type { ProcessProbe } from "../processes/probe.ts";
import { hasZundraRuntimeControl } from "../versions.ts";
import { ZundraRuntimeControl } from "./runtime-control.ts";

export interface SessionControlOptions {
  resolve: EngineHost["resolve"];
  probe: ProcessProbe | undefined;
  version: string;
  pid: () => number | undefined;
  /** "" until the engine has named it. */
  sessionId: () => string;
  isRunning: () => boolean;
}

/** The way to the service of a session's process. It is opened when somebody needs it, once for all. */
export class SessionControl {
  readonly #options: SessionControlOptions;
  #opening: Promise<ZundraRuntimeControl> | undefined;
  #control: ZundraRuntimeControl | undefined;
  #isClosed = false;

  constructor(options: SessionControlOptions) {
    this.#options = options;
  }

  /** Whether this engine records more than its messages tell. */
  get isOffered(): boolean {
    return hasZundraRuntimeControl(this.#options.version);
  }

  /** Fails with a sentence; the next call tries again. */
  open(): Promise<ZundraRuntimeControl> {
    if (this.#opening) return this.#opening;
    const opening = this.#open();
    this.#opening = opening;
    opening.catch(() => {
      if (this.#opening === opening) this.#opening = undefined;
    });
    return opening;
  }

  /** Somebody will need it soon. */
  warm(): void {
    if (!this.#isClosed) this.open().catch(() => undefined);
  }

  /** For good. */
  close(): void {
    this.#isClosed = true;
    this.#control?.close();
  }

  async #open(): Promise<ZundraRuntimeControl> {
    const { resolve, probe, version, isRunning } = this.#options;
    const pid = this.#options.pid();
    const sessionId = this.#options.sessionId();
    if (!probe?.listeningPorts || pid === undefined || sessionId === "") {
      throw new Error("Zundra's task service is unavailable.");
    }
    const program = await resolve();
    if (program?.version !== version) {
      throw new Error("The Zundra component changed during this task.");
    }
    const active = () => isRunning() && !this.#isClosed;
    const { binary } = program;
    const control = new ZundraRuntimeControl({ pid, binary, version, sessionId, active, probe });
    this.#control = control;
    try {
      await control.connect();
    } catch (error) {
      control.close();
      throw error;
    }
    return control;
  }
}

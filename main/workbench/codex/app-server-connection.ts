import { EventEmitter } from "node:events";
import { t } from "@zundra/localization/strings";
import { UserError } from "@zundra/protocol/user-error";
import { readJsonLines } from "@zundra/system/json-lines";
import {
  launch,
  ProcessStopError,
  type OwnedProcess,
  type StopTimes,
} from "@zundra/system/owned-process";
import { isNetworkEnvSnapshotStale } from "../../network/child-network-env.ts";
import type { NetworkEnvSnapshot } from "../../network/child-network-env.ts";
import { appServerEnvironment, type AppServerStart } from "./app-server-environment.ts";
import { engineBundleFingerprint } from "../provisioning/engine-fingerprint.ts";
import {
  distrustCopy,
  removeStagedEngine,
  stageEngineBundle,
  type StagedEngine,
} from "./engine-bundle.ts";

/** A notification, which has a method alone, or a request of the engine's, which has an id too. */
export interface AppServerMessage {
  id?: string | number;
  method?: string;
  params?: Record<string, unknown>;
}

/** What the engine gets back for a question of its own. */
export type EngineReply = { result: unknown } | { refusal: string };

/**
 * Answers one question of the engine's, once. Does nothing any more when the engine that asked has
 * ended: each numbers its questions anew, and the next one may have asked something else by then.
 */
export type AnswerEngine = (reply: EngineReply) => void;

/** The engine answered a request with an error. */
export class CodexRpcError extends Error {
  override name = "CodexRpcError";
  readonly rpcMethod: string;
  readonly rpcCode: unknown;

  constructor(message: string, method: string, code: unknown) {
    super(message);
    this.rpcMethod = method;
    this.rpcCode = code;
  }
}

interface Engine {
  process: OwnedProcess;
  /** As it was given, not the copy that runs. */
  bin: string;
  fingerprint: string;
  network: NetworkEnvSnapshot;
  stagedRoot: string | undefined;
  /** What it has asked and nobody has answered, by the question's id. */
  questions: Map<unknown, AnswerEngine>;
  draining?: Promise<void>;
}

interface PendingRequest {
  method: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
}

interface Response {
  id: unknown;
  result?: unknown;
  error?: { message?: unknown; code?: unknown };
}

/** A resumed thread comes in one line with all its pictures. What is longer still is no answer. */
const longestLine = 256 * 1024 * 1024;

const texts = {
  stillStopping: "The local engine is still stopping. Try again when it has finished.",
  stoppedEarly: "The local engine was stopped before startup finished.",
  startFailed: "The local engine could not finish starting.",
  stopped: "Zundra stopped",
  workLeft:
    "The local engine's background work could not finish stopping. Its workspace files were preserved.",
  filesHeld: "The local engine did not release its workspace files. Try stopping it again.",
  unchecked: "The local engine's background work could not be checked safely.",
};

interface Events {
  /** Everything that the engine says of its own accord; with a question, what answers it. */
  message: [AppServerMessage, AnswerEngine?];
  /** An engine that nobody stopped has ended, and all that it started with it. */
  stopped: [];
  /** Something of it is left. Comes just before "stopped"; the next start or stop tries again. */
  "cleanup-error": [Error];
}

/**
 * The line to one Codex app-server, and the owner of its process. It never starts an engine by itself:
 * its users ask `hasBinaryChanged` and `hasStaleNetworkEnv` and start it anew when it has no work.
 */
export class CodexRpc extends EventEmitter<Events> {
  readonly #stopTimes: Partial<StopTimes>;
  #engine: Engine | undefined;
  /** Every engine that may still have processes, the running one included. */
  readonly #owned = new Set<Engine>();
  readonly #pending = new Map<string, PendingRequest>();
  #starting: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;
  /** Raised by each stop; a start that was begun before gives up. */
  #generation = 0;
  /** Never begins anew, so that a late answer can't meet a request of the next engine. */
  #sequence = 0;

  constructor(stopTimes: Partial<StopTimes> = {}) {
    super();
    this.#stopTimes = stopTimes;
  }

  get running(): boolean {
    return this.#engine !== undefined;
  }

  get pid(): number | undefined {
    return this.#engine?.process.pid;
  }

  /** The engine has something to answer. */
  get isAsked(): boolean {
    return this.#pending.size > 0;
  }

  /** Settles when the engine is ready for requests. One that runs or starts already is kept. */
  async start(options: AppServerStart): Promise<void> {
    if (this.#stopping) throw new Error(texts.stillStopping);
    if (this.#starting) return this.#starting;
    if (this.#engine) return;
    this.#starting = this.#start(options).finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  request(
    method: string,
    params: Readonly<Record<string, unknown>> = {},
    timeout = 30_000,
  ): Promise<unknown> {
    if (!this.#engine) return Promise.reject(new UserError("error.engineNotRunning"));
    this.#sequence += 1;
    const id = `zu-ui-${this.#sequence}`;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(id);
        reject(new UserError("error.engineTimeout"));
      }, timeout);
      this.#pending.set(id, { method, resolve, reject, timer });
      this.#write({ id, method, params });
    });
  }

  /**
   * Answers the running engine's question of that id. Who lets time pass before answering keeps the
   * function that came with the question instead.
   */
  respond(id: string | number, result: unknown): void {
    this.#engine?.questions.get(id)?.({ result });
  }

  /** Refuses it. */
  reject(id: string | number, refusal: string): void {
    this.#engine?.questions.get(id)?.({ refusal });
  }

  /** Whether another start would run something else than what runs now. */
  hasBinaryChanged(bin = this.#engine?.bin): boolean {
    if (!this.#engine || bin === undefined) return false;
    return bin !== this.#engine.bin || engineBundleFingerprint(bin) !== this.#engine.fingerprint;
  }

  async hasStaleNetworkEnv(): Promise<boolean> {
    return isNetworkEnvSnapshotStale(this.#engine?.network ?? null);
  }

  /** Settles when every engine has ended with all that it started. It can then be started again. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    this.#generation += 1;
    this.#engine = undefined;
    this.#failPending(new Error(texts.stopped));
    const drains = await Promise.allSettled([...this.#owned].map((engine) => this.#drain(engine)));
    await this.#starting?.catch(() => {});
    const failed = drains.find((drain) => drain.status === "rejected");
    if (failed) throw failed.reason as Error;
    if (this.#owned.size > 0) throw new Error(texts.workLeft);
  }

  async #start(options: AppServerStart): Promise<void> {
    const generation = this.#generation;
    const checkStillWanted = () => {
      if (generation !== this.#generation) throw new Error(texts.stoppedEarly);
    };
    // What a crashed engine left behind must not work in the home that the next one uses.
    await Promise.all([...this.#owned].map((engine) => this.#drain(engine)));
    checkStillWanted();
    const fingerprint = engineBundleFingerprint(options.bin);
    const staged = await stageEngineBundle(
      options.bin,
      options.codexHome,
      options.copy ?? "while it runs",
    );
    let engine: Engine;
    try {
      const { env, network } = await appServerEnvironment(staged.path, options);
      checkStillWanted();
      engine = this.#launch(staged, options, { env, network, fingerprint });
    } catch (error) {
      await removeStagedEngine(staged.stagedRoot);
      throw error;
    }
    try {
      await this.request("initialize", {
        clientInfo: { name: "zundra", title: "Zundra", version: "0.2.1" },
        capabilities: { experimentalApi: true },
      });
      if (this.#engine !== engine) throw new Error(texts.stoppedEarly);
      this.#write({ method: "initialized" });
    } catch (error) {
      if (this.#engine === engine) {
        this.#engine = undefined;
        this.#failPending(new Error(texts.startFailed));
      }
      // What can't be ended now is tried again by the next start or stop.
      await this.#drain(engine).catch(() => {});
      if (generation === this.#generation) await distrustCopy(options.codexHome).catch(() => {});
      throw error;
    }
  }

  #launch(
    { path, stagedRoot }: StagedEngine,
    { bin, cwd }: AppServerStart,
    { env, ...made }: Pick<Engine, "network" | "fingerprint"> & { env: NodeJS.ProcessEnv },
  ): Engine {
    const child = launch(path, ["app-server"], { cwd, env, stopTimes: this.#stopTimes });
    const engine: Engine = { process: child, bin, stagedRoot, questions: new Map(), ...made };
    this.#owned.add(engine);
    this.#engine = engine;
    // The engine's log can hold private paths and texts.
    child.stderr.resume();
    // An engine that can't be told or heard anything any more is of no use, whether it lives on or not.
    child.stdin.on("error", () => void child.stop().catch(() => {}));
    void this.#read(engine);
    void child.exited.then(({ error }) =>
      this.#handleEnd(engine, error ?? new UserError("error.engineExited")),
    );
    return engine;
  }

  async #read(engine: Engine): Promise<void> {
    const { stdout } = engine.process;
    await readJsonLines(withLineFeeds(stdout), {
      maximumBytes: longestLine,
      onValue: (value) => this.#receive(value, engine),
    }).catch(() => {});
    await engine.process.stop().catch(() => {});
  }

  #receive(message: unknown, engine: Engine): void {
    if (typeof message !== "object" || message === null || Array.isArray(message)) return;
    const hasId = "id" in message && message.id != null;
    if (hasId && !("method" in message)) {
      this.#settle(message);
      return;
    }
    const answer = hasId ? this.#openQuestion(engine, message.id) : undefined;
    // In a task of its own: a listener that fails must not end the reading.
    queueMicrotask(() => this.emit("message", message, answer));
  }

  #openQuestion(engine: Engine, id: unknown): AnswerEngine {
    const answer: AnswerEngine = (reply) => {
      if (this.#engine !== engine || engine.questions.get(id) !== answer) return;
      engine.questions.delete(id);
      const refused = "refusal" in reply && { error: { code: -32001, message: reply.refusal } };
      this.#write({ id, ...(refused || reply) });
    };
    engine.questions.set(id, answer);
    return answer;
  }

  #settle({ id, result, error }: Response): void {
    const request = typeof id === "string" ? this.#take(id) : undefined;
    if (!request) return;
    if (error) {
      const told = typeof error.message === "string" && error.message;
      request.reject(new CodexRpcError(told || t("turn.errorTitle"), request.method, error.code));
    } else {
      request.resolve(result);
    }
  }

  #take(id: string): PendingRequest | undefined {
    const request = this.#pending.get(id);
    clearTimeout(request?.timer);
    this.#pending.delete(id);
    return request;
  }

  #failPending(error: Error): void {
    for (const id of this.#pending.keys()) this.#take(id)?.reject(error);
  }

  #write(message: object): void {
    this.#engine?.process.stdin.write(`${JSON.stringify(message)}\n`);
  }

  async #handleEnd(engine: Engine, reason: Error): Promise<void> {
    if (this.#engine !== engine) return;
    this.#engine = undefined;
    this.#failPending(reason);
    try {
      await this.#drain(engine);
    } catch (error) {
      this.emit("cleanup-error", new Error(texts.workLeft, { cause: error }));
    }
    this.emit("stopped");
  }

  /** Ends what is left of an engine. A failed attempt can be repeated. */
  #drain(engine: Engine): Promise<void> {
    engine.draining ??= this.#endAll(engine).finally(() => {
      delete engine.draining;
    });
    return engine.draining;
  }

  async #endAll(engine: Engine): Promise<void> {
    try {
      await engine.process.stop();
    } catch (error) {
      throw new Error(explain(error), { cause: error });
    }
    await removeStagedEngine(engine.stagedRoot);
    this.#owned.delete(engine);
  }
}

function explain(error: unknown): string {
  if (!(error instanceof ProcessStopError)) return texts.unchecked;
  return error.problem === "still running" ? texts.workLeft : texts.filesHeld;
}

/** A carriage return alone ends a line too. Inside of JSON it only ever stands as an escape. */
async function* withLineFeeds(stream: AsyncIterable<Buffer>): AsyncGenerator<Buffer, void> {
  for await (const chunk of stream) {
    for (let at = chunk.indexOf("\r"); at !== -1; at = chunk.indexOf("\r", at + 1)) chunk[at] = 10;
    yield chunk;
  }
}

import { isAbsolute } from "node:path";
import { isRecord } from "@zundra/protocol/values";
import { type Clock, systemClock } from "@zundra/system/clock";
import { LineSplitter, LineTooLongError } from "@zundra/system/json-lines";
import { launch, type OwnedProcess } from "@zundra/system/owned-process";
import { acpErrorCodes, errorDescription, ZundraAcpError } from "./acp-error.ts";
import { type AcpMessage, isMessageId, type MessageId, readMessage } from "./acp-message.ts";
import { zundraProcessInvocation } from "./process-isolation.ts";

export interface AcpNotification {
  method: string;
  params: unknown;
}

/** A question of the agent's. The signal fires when nobody waits for the answer any more. */
export interface AcpRequest extends AcpNotification {
  id: MessageId;
  signal: AbortSignal;
}

export interface ZundraAcpConnectionOptions {
  /** Absolute paths, both. */
  binary: string;
  args: readonly string[];
  cwd: string;
  /** The whole environment: nothing is inherited. */
  env: Readonly<Record<string, string | undefined>>;
  maxFrameBytes?: number;
  /** Gives the result; a `ZundraAcpError` refuses with its code. Without it every request is refused. */
  onRequest?: (request: AcpRequest) => unknown;
  onNotification?: (notification: AcpNotification) => void;
  /** Called once, when nothing of the process is left, or it could not be ended. */
  onClose?: (reason: Error) => void;
  clock?: Clock;
}

export interface AcpRequestOptions {
  signal?: AbortSignal | undefined;
  /** 0 waits for ever. */
  timeoutMs?: number;
  /** Called before anything is heard that the agent wrote after its answer. */
  onAnswer?: () => void;
}

interface Pending {
  method: string;
  resolve: (result: unknown) => void;
  reject: (reason: Error) => void;
  onAnswer: (() => void) | undefined;
  cleanup: () => void;
}

const MAX_FRAME_BYTES = 64 * 1024 * 1024;
const MAX_PENDING = 128;
const REQUEST_TIMEOUT_MS = 30_000;
const longestTimeoutMs = 2 ** 31 - 1;
const stopTimes = { input: 600, terminate: 2000, kill: 1500, streams: 1500 };

const texts = {
  paths: "Zundra needs absolute paths for the agent and its working folder.",
  frameLimit: "Invalid Zundra agent frame limit.",
  start: "The Zundra agent could not start.",
  stopped: "The Zundra agent connection was closed.",
  input: "The Zundra agent input stream closed.",
  output: "The Zundra agent output stream closed.",
  incomplete: "The Zundra agent closed with an incomplete protocol frame.",
  disconnected: "The Zundra agent disconnected.",
  pending: "The Zundra agent has too many pending requests.",
  timeout: "Invalid Zundra agent request timeout.",
  cancellation: "The Zundra agent could not send a cancellation.",
  encoding: "Zundra could not encode the agent request.",
  tooLong: "The Zundra agent request exceeds the protocol frame limit.",
  queue: "The Zundra agent input stream has too much queued data.",
  longFrame: "The Zundra agent exceeded the protocol frame limit.",
  invalidFrame: "The Zundra agent sent an invalid protocol frame.",
  reply: "Zundra could not send an agent response.",
  shutdown: "The Zundra agent did not finish shutdown. Its runtime files were preserved.",
};

/**
 * Owns one process of an agent and the one line to it: JSON-RPC messages by the Agent Client Protocol, of whose
 * methods it knows none. Whatever goes wrong, the process is gone afterwards, with all that it started.
 */
export class ZundraAcpConnection {
  readonly #options: ZundraAcpConnectionOptions;
  readonly #clock: Clock;
  readonly #process: OwnedProcess;
  readonly #frameLimit: number;
  readonly #lines: LineSplitter;
  /** What the agent was asked. */
  readonly #pending = new Map<MessageId, Pending>();
  /** What the agent asks, while it is worked on. */
  readonly #incoming = new Map<MessageId, AbortController>();
  #sequence = 0;
  /** Why the connection ended; the first reason counts. */
  #failure: Error | undefined;
  #draining: Promise<void> | undefined;
  #isDrained = false;
  #hasToldClose = false;

  constructor(options: ZundraAcpConnectionOptions) {
    const { cwd, env, maxFrameBytes = MAX_FRAME_BYTES } = options;
    if (!isAbsolute(options.binary) || !isAbsolute(cwd)) throw new Error(texts.paths);
    const isLimit = Number.isSafeInteger(maxFrameBytes) && maxFrameBytes >= 1;
    if (!isLimit || maxFrameBytes > MAX_FRAME_BYTES) throw new Error(texts.frameLimit);
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#frameLimit = maxFrameBytes;
    this.#lines = new LineSplitter(maxFrameBytes);
    const { binary, args } = zundraProcessInvocation(options.binary, options.args);
    try {
      this.#process = launch(binary, args, {
        cwd,
        env: { ...env, AGY_CLI_DISABLE_AUTO_UPDATE: "true" },
        stopTimes,
      });
    } catch (error) {
      throw new Error(texts.start, { cause: error });
    }
    this.#listen();
  }

  /** Missing when the process never started. */
  get pid(): number | undefined {
    return this.#process.pid;
  }

  get running(): boolean {
    return !this.#failure && this.#process.running;
  }

  request(method: string, params?: unknown, options: AcpRequestOptions = {}): Promise<unknown> {
    const { signal, timeoutMs = REQUEST_TIMEOUT_MS, onAnswer } = options;
    return new Promise((resolve, reject) => {
      if (!this.running) throw this.#failure ?? new Error(texts.stopped);
      if (this.#pending.size >= MAX_PENDING) throw new Error(texts.pending);
      if (signal?.aborted) throw new ZundraAcpError(acpErrorCodes.cancelled, method);
      const isTimeout = Number.isSafeInteger(timeoutMs) && timeoutMs >= 0;
      if (!isTimeout || timeoutMs > longestTimeoutMs) throw new Error(texts.timeout);

      this.#sequence += 1;
      const id = this.#sequence;
      const line = this.#encode({ jsonrpc: "2.0", id, method, params });
      const cancel = () => this.#giveUp(id, new ZundraAcpError(acpErrorCodes.cancelled, method));
      const late = () => this.#giveUp(id, new Error(`The Zundra agent timed out (${method}).`));
      const disarm = timeoutMs === 0 ? undefined : this.#clock.after(timeoutMs, late);
      signal?.addEventListener("abort", cancel, { once: true });
      const cleanup = () => {
        disarm?.();
        signal?.removeEventListener("abort", cancel);
      };
      this.#pending.set(id, { method, resolve, reject, onAnswer, cleanup });
      try {
        this.#write(line);
      } catch (error) {
        this.#take(id);
        throw error;
      }
    });
  }

  notify(method: string, params?: unknown): void {
    this.#write(this.#encode({ jsonrpc: "2.0", method, params }));
  }

  /** Settles when nothing of the process is left. After a failure it can be called again. */
  async stop(): Promise<void> {
    await this.#disconnect(texts.stopped);
  }

  #listen(): void {
    const { stdin, stdout, stderr, started, exited } = this.#process;
    const end = (text: string) => void this.#disconnect(text).catch(() => {});
    // What it says there can hold prompts, thoughts and keys.
    stderr.on("error", () => {}).resume();
    stdin.on("error", () => end(texts.input));
    stdout.on("error", () => end(texts.output));
    stdout.on("data", (chunk: Buffer) => this.#read(chunk));
    const isIncomplete = () => this.#lines.pendingBytes > 0;
    stdout.on("end", () => end(isIncomplete() ? texts.incomplete : texts.disconnected));
    started.catch(() => end(texts.start));
    // What it wrote before may still be on its way, and counts.
    void exited.then(() => this.#drain()).catch(() => {});
  }

  #read(chunk: Buffer): void {
    if (this.#failure) return;
    try {
      for (const line of this.#lines.split(chunk)) {
        this.#hear(readMessage(line));
        if (this.#failure) return;
      }
    } catch (error) {
      const text = error instanceof LineTooLongError ? texts.longFrame : texts.invalidFrame;
      void this.#disconnect(text).catch(() => {});
    }
  }

  #hear(message: AcpMessage): void {
    switch (message.kind) {
      case "notification":
        if (message.method === "$/cancel_request") this.#withdraw(message.params);
        else this.#options.onNotification?.({ method: message.method, params: message.params });
        break;
      case "request":
        if (this.#incoming.has(message.id) || this.#incoming.size >= MAX_PENDING) {
          throw new Error("One request too many.");
        }
        void this.#serve(message);
        break;
      case "result": {
        const pending = this.#take(message.id);
        pending?.onAnswer?.();
        pending?.resolve(message.result);
        break;
      }
      case "refusal": {
        const pending = this.#take(message.id);
        pending?.reject(new ZundraAcpError(message.code, pending.method));
      }
    }
  }

  async #serve({ id, method, params }: Extract<AcpMessage, { kind: "request" }>): Promise<void> {
    const controller = new AbortController();
    this.#incoming.set(id, controller);
    const { onRequest } = this.#options;
    let reply: { result: unknown } | { code: number };
    try {
      if (!onRequest) throw new ZundraAcpError(acpErrorCodes.unknownMethod);
      const result = await onRequest({ id, method, params, signal: controller.signal });
      reply = { result: result ?? null };
    } catch (error) {
      const isRefusal = error instanceof ZundraAcpError && Number.isSafeInteger(error.code);
      reply = { code: isRefusal ? error.code : acpErrorCodes.failed };
    }
    // Whoever withdrew the request has an answer already, and may have used its id again.
    if (this.#incoming.get(id) !== controller) return;
    this.#incoming.delete(id);
    if ("code" in reply) this.#refuse(id, reply.code);
    else this.#reply({ jsonrpc: "2.0", id, result: reply.result });
  }

  #withdraw(params: unknown): void {
    const id = isRecord(params) ? params.requestId : undefined;
    const controller = isMessageId(id) ? this.#incoming.get(id) : undefined;
    if (!isMessageId(id) || !controller) return;
    this.#incoming.delete(id);
    controller.abort(new ZundraAcpError(acpErrorCodes.cancelled));
    this.#refuse(id, acpErrorCodes.cancelled);
  }

  #refuse(id: MessageId, code: number): void {
    this.#reply({ jsonrpc: "2.0", id, error: { code, message: errorDescription(code) } });
  }

  #reply(message: object): void {
    if (!this.running) return;
    try {
      this.#write(this.#encode(message));
    } catch {
      void this.#disconnect(texts.reply).catch(() => {});
    }
  }

  #giveUp(id: MessageId, reason: Error): void {
    const pending = this.#take(id);
    if (!pending) return;
    pending.reject(reason);
    if (!this.running) return;
    try {
      this.notify("$/cancel_request", { requestId: id });
    } catch {
      void this.#disconnect(texts.cancellation).catch(() => {});
    }
  }

  #take(id: MessageId): Pending | undefined {
    const pending = this.#pending.get(id);
    pending?.cleanup();
    this.#pending.delete(id);
    return pending;
  }

  #encode(message: object): Buffer {
    let line: Buffer;
    try {
      line = Buffer.from(`${JSON.stringify(message)}\n`);
    } catch (error) {
      throw new Error(texts.encoding, { cause: error });
    }
    if (line.length - 1 > this.#frameLimit) throw new Error(texts.tooLong);
    return line;
  }

  #write(line: Buffer): void {
    const { stdin } = this.#process;
    if (!this.running || !stdin.writable) throw this.#failure ?? new Error(texts.stopped);
    if (stdin.writableLength + line.length > 2 * this.#frameLimit + 2) throw new Error(texts.queue);
    stdin.write(line);
  }

  /** Ends the connection, and settles when nothing of the process is left. */
  #disconnect(text: string): Promise<void> {
    if (!this.#failure) {
      this.#failure = new Error(text);
      this.#rejectAll(this.#failure);
      for (const controller of this.#incoming.values()) controller.abort(this.#failure);
      this.#incoming.clear();
      // It stores its conversation on that, and ends what it started.
      this.#process.stdin.end();
    }
    return this.#drain();
  }

  #drain(): Promise<void> {
    if (this.#isDrained) return Promise.resolve();
    this.#draining ??= this.#endProcess().finally(() => (this.#draining = undefined));
    return this.#draining;
  }

  async #endProcess(): Promise<void> {
    let problem: Error | undefined;
    try {
      await this.#process.stop();
      // Its last words may still be read. A failure here is an earlier one, which this stop has mended.
      await this.#process.ended.catch(() => {});
      this.#isDrained = true;
    } catch (error) {
      problem = new Error(texts.shutdown, { cause: error });
    }
    const reason = problem ?? this.#failure ?? new Error(texts.disconnected);
    this.#rejectAll(this.#failure ?? reason);
    if (!this.#hasToldClose) {
      this.#hasToldClose = true;
      this.#options.onClose?.(reason);
    }
    if (problem) throw problem;
  }

  #rejectAll(reason: Error): void {
    for (const id of this.#pending.keys()) this.#take(id)?.reject(reason);
  }
}

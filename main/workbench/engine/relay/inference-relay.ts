import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { ensureLongTimeoutFetchDispatcher } from "@zundra/gateway/long-requests";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import { matchesLoopbackToken } from "../../../platform/desktop-platform.ts";
import type { OwnedProcessRecord } from "../processes/process-probe.ts";
import type { ProcessProbe } from "../processes/probe.ts";
import type { Inference, InferenceTurn } from "../session/inference.ts";
import { RelayRefusal, refuse } from "./relay-error.ts";
import { type RelayKeys, RelayTurn } from "./relay-turn.ts";
import { largestBody, type Operation, RelayedCall, type RequestAdditions } from "./relayed-call.ts";
import type { ModelUsage } from "./usage-stream.ts";

export interface RelayOptions extends RelayKeys, RequestAdditions {
  probe: ProcessProbe | undefined;
  fetch?: typeof fetch;
}

const mostRequests = 12;
const workerMs = 1500;
const workerPauseMs = 30;
const limits = {
  maxHeaderSize: 8192,
  headersTimeout: 10_000,
  requestTimeout: 120_000,
  keepAliveTimeout: 15_000,
};

const texts = {
  noProbe: "Zundra can't prove on this system which program asks for its models.",
  owner: "Zundra's inference listener requires its owning engine process.",
  unverified: "Zundra could not verify the inference engine process.",
  workerLate: "Zundra's ACP worker must be bound before the first turn.",
  noWorker: "Zundra could not verify its private ACP session worker.",
  noTurn: "Zundra cannot start inference for this turn.",
};

/**
 * Opens the way on which one process of the engine reaches its models. The engine knows an address and a key that are
 * worth nothing to anybody else: whoever asks is looked up with the system, and the real key is added here.
 */
export async function startInference(options: RelayOptions): Promise<Inference> {
  const { probe } = options;
  if (!probe) throw new Error(texts.noProbe);
  await ensureLongTimeoutFetchDispatcher();
  const relay = new InferenceRelay({ ...options, probe });
  await relay.listen();
  return relay;
}

class InferenceRelay implements Inference {
  readonly #options: RelayOptions & { probe: ProcessProbe };
  /** In the place of a key. */
  readonly #locator = randomBytes(24).toString("hex");
  readonly #prefix = `/${randomBytes(18).toString("hex")}`;
  readonly #server: Server;
  #port = 0;
  #owner: OwnedProcessRecord | undefined;
  /** The process that asks in the owner's place, where the engine has one for each session. */
  #worker: OwnedProcessRecord | undefined;
  #turn: RelayTurn | undefined;
  #hasBegun = false;
  #closing: Promise<void> | undefined;

  constructor(options: RelayOptions & { probe: ProcessProbe }) {
    this.#options = options;
    this.#server = createServer(limits, (request, response) => void this.#hear(request, response));
  }

  async listen(): Promise<void> {
    this.#port = await listenOnLoopback(this.#server);
  }

  get env(): Readonly<Record<string, string>> {
    return Object.freeze({
      GEMINI_API_KEY: this.#locator,
      GOOGLE_GEMINI_BASE_URL: `http://127.0.0.1:${this.#port}${this.#prefix}`,
    });
  }

  async bindProcess(pid: number, isRunning: () => boolean): Promise<void> {
    const isOther = Number.isSafeInteger(pid) && pid > 0 && pid !== process.pid;
    if (!isOther || this.#owner || this.#closing) throw new Error(texts.owner);
    const identity = await this.#options.probe.identity(pid);
    if (!identity || !isRunning()) throw new Error(texts.unverified);
    this.#owner = { pid, identity, alive: isRunning };
  }

  async bindWorker(binary: string): Promise<void> {
    const owner = this.#owner;
    if (!owner || this.#worker || this.#hasBegun || this.#closing) {
      throw new Error(texts.workerLate);
    }
    const deadline = performance.now() + workerMs;
    while (owner.alive() && !this.#closing) {
      try {
        this.#worker = await this.#options.probe.sessionWorker(owner, binary);
        return;
      } catch {
        if (performance.now() >= deadline) break;
        await sleep(workerPauseMs);
      }
    }
    throw new Error(texts.noWorker);
  }

  beginTurn(turn: InferenceTurn): () => void {
    if (!this.#owner?.alive() || this.#turn || this.#closing) throw new Error(texts.noTurn);
    const begun = new RelayTurn(turn, this.#options);
    this.#turn = begun;
    this.#hasBegun = true;
    return () => {
      begun.end();
      if (this.#turn === begun) this.#turn = undefined;
    };
  }

  usage(): ModelUsage | undefined {
    return this.#turn?.usage();
  }

  close(): Promise<void> {
    this.#turn?.end();
    this.#turn = undefined;
    this.#owner = undefined;
    this.#worker = undefined;
    this.#closing ??= closeServer(this.#server);
    return this.#closing;
  }

  async #hear(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Whoever hangs up hears of nothing any more.
    response.on("error", () => undefined);
    let call: RelayedCall | undefined;
    try {
      call = this.#accept(request, response);
      await call.answer();
    } catch (error) {
      if (!request.complete) request.resume();
      if (call?.isOver) response.destroy();
      else refuse(response, refusalOf(error));
    }
  }

  /** Fails with a `RelayRefusal` for whatever the engine wouldn't ask now. */
  #accept(request: IncomingMessage, response: ServerResponse): RelayedCall {
    const { probe, fetch: ask = fetch, ...options } = this.#options;
    const turn = this.#turn;
    const caller = this.#worker ?? this.#owner;
    const { headers, url = "", socket } = request;
    const isKnown =
      url.startsWith(`${this.#prefix}/`) &&
      matchesLoopbackToken(String(headers["x-goog-api-key"] ?? ""), this.#locator);
    if (!turn || !caller || !isKnown) {
      throw new RelayRefusal(403, "This inference request has no active Zundra session.");
    }
    const operation = readOperation(url.slice(this.#prefix.length));
    if (!operation || request.method !== "POST" || !turn.allows(operation.model)) {
      throw new RelayRefusal(403, "This operation is outside the selected Zundra inference scope.");
    }
    if (turn.active >= mostRequests) {
      throw new RelayRefusal(
        429,
        "Zundra is already handling the maximum number of inference requests.",
      );
    }
    if (Number(headers["content-length"] ?? 0) > largestBody) {
      throw new RelayRefusal(413, "The inference request exceeded its size limit.");
    }
    const [type = ""] = (headers["content-type"] ?? "").split(";");
    if (headers["content-encoding"] !== undefined || type.trim() !== "application/json") {
      throw new RelayRefusal(400, "Zundra inference expects a JSON request.");
    }
    return new RelayedCall({
      turn,
      operation,
      request,
      response,
      additions: options,
      isOwned: (signal) => isOwned(probe, socket, caller, signal),
      isEngineAlive: () => caller.alive(),
      secrets: [this.#locator, this.#prefix.slice(1)],
      fetch: ask,
    });
  }
}

const operationForm =
  /^\/(v1|v1beta)\/models\/([a-z\d.-]{1,100}):(streamGenerateContent|generateContent|countTokens)(\?alt=sse)?$/;

function readOperation(path: string): Operation | undefined {
  const [, version = "", model = "", name = "", query = ""] = operationForm.exec(path) ?? [];
  return name ? { version, model, name, query } : undefined;
}

async function isOwned(
  probe: ProcessProbe,
  socket: Socket,
  caller: OwnedProcessRecord,
  signal: AbortSignal,
): Promise<boolean> {
  const { remoteAddress, remotePort: remote, localAddress, localPort: local } = socket;
  const isHere = remoteAddress === "127.0.0.1" && localAddress === "127.0.0.1";
  if (!isHere || !remote || !local || !caller.alive() || signal.aborted) return false;
  const isCallers = await probe.ownsConnection({ remote, local }, caller, signal);
  return isCallers && caller.alive() && !socket.destroyed;
}

const refusalOf = (error: unknown): RelayRefusal =>
  error instanceof RelayRefusal
    ? error
    : new RelayRefusal(502, "Zundra could not reach the configured Gemini endpoint.");

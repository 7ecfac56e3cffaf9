import type { Clock } from "@zundra/system/clock";
import { WebSocket } from "ws";
import { BridgeError } from "./context.ts";

const handshakeMs = 15_000;
const registrationMs = 20_000;
const heartbeatMs = 20_000;
const largestMessage = 8 * 1024 * 1024;
const longestNonce = 100;

export interface BridgeMessage {
  readonly type: string;
  readonly [field: string]: unknown;
}

export interface BridgeLineOptions {
  /** Of the workspace service. */
  origin: string;
  /** Good for one socket. */
  ticket: string;
  deviceId: string;
  /** Under which the device registers. */
  workspaceId: string;
  clock: Clock;
  /** Answers a challenge: who this is, and what it offers. */
  register: (nonce: string) => BridgeMessage;
  /** Hears all that comes once the device is registered. A failure ends the line. */
  hear: (message: BridgeMessage, line: BridgeLine) => void;
}

/** One socket to the service, from its opening to its end. All that hangs on its lease ends with it. */
export class BridgeLine {
  /** Fails with "offline" when the line ends before. */
  readonly registered: Promise<void>;
  readonly #options: BridgeLineOptions;
  readonly #socket: WebSocket;
  readonly #end = new AbortController();
  #leaseId: string | undefined;
  #stopTimer: () => void;
  #hasPonged = true;
  #settle!: { resolve: () => void; reject: (error: Error) => void };

  constructor(options: BridgeLineOptions) {
    const { origin, ticket, clock } = options;
    this.#options = options;
    this.registered = new Promise((resolve, reject) => {
      this.#settle = { resolve, reject };
    });
    this.registered.catch(() => {});
    const address = new URL("/v1/workspace/bridge", origin.replace(/^http/, "ws"));
    this.#socket = new WebSocket(address, {
      handshakeTimeout: handshakeMs,
      maxPayload: largestMessage,
      perMessageDeflate: false,
    });
    this.#socket
      .on("open", () => this.send({ type: "session.authenticate", ticket }))
      .on("message", (data: Buffer) => this.#read(data.toString()))
      .on("pong", () => {
        this.#hasPonged = true;
      })
      // Whatever went wrong, "close" comes next.
      .on("error", () => {})
      .on("close", () => this.#close());
    this.#stopTimer = clock.after(registrationMs, () => this.drop());
  }

  /** Nothing is asked of this device, and nothing answered, without it. */
  get leaseId(): string | undefined {
    return this.#leaseId;
  }

  get ended(): AbortSignal {
    return this.#end.signal;
  }

  /** What comes too late for this line is sent nowhere. */
  send(message: BridgeMessage): void {
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }

  /** Ends it without a goodbye. */
  drop(): void {
    this.#socket.terminate();
    this.#close();
  }

  #read(text: string): void {
    if (this.ended.aborted) return;
    try {
      this.#hear(JSON.parse(text) as BridgeMessage);
    } catch (error) {
      console.error("The workspace service said something that can't be understood:", error);
      this.#socket.close(1002, "Invalid bridge message");
    }
  }

  #hear(message: BridgeMessage): void {
    if (typeof message !== "object" || message === null) throw new Error("It is no message.");
    const { type, nonce, workspaceId, leaseId } = message;
    if (type === "bridge.challenge") {
      const isFitting = typeof nonce === "string" && nonce.length <= longestNonce;
      if (isFitting) this.send(this.#options.register(nonce));
    } else if (type === "bridge.registered") {
      const isOurs = workspaceId === this.#options.workspaceId && typeof leaseId === "string";
      if (isOurs) this.#begin(leaseId);
    } else if (this.#leaseId !== undefined) {
      this.#options.hear(message, this);
    }
  }

  #begin(leaseId: string): void {
    this.#leaseId = leaseId;
    this.#stopTimer();
    this.#beatLater();
    this.#settle.resolve();
  }

  #beatLater(): void {
    this.#stopTimer = this.#options.clock.after(heartbeatMs, () => {
      // A dead network closes no sockets.
      if (!this.#hasPonged) {
        this.drop();
        return;
      }
      this.#hasPonged = false;
      const { deviceId } = this.#options;
      this.send({ type: "bridge.heartbeat", deviceId, leaseId: this.#leaseId });
      if (this.#socket.readyState === WebSocket.OPEN) this.#socket.ping();
      this.#beatLater();
    });
  }

  #close(): void {
    if (this.ended.aborted) return;
    this.#stopTimer();
    this.#leaseId = undefined;
    this.#settle.reject(new BridgeError("offline"));
    this.#end.abort(new BridgeError("expired"));
  }
}

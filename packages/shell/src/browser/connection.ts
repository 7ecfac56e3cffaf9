import { constants } from "node:buffer";
import type { Readable, Writable } from "node:stream";
import { createMessageReader } from "./message-reader.ts";

export type Parameters = Record<string, unknown>;

export interface ProtocolEvent {
  method: string;
  params: Parameters;
}

export type EventHandler = (event: ProtocolEvent) => void;

/** The browser refused a command, or went away before it answered. */
export class ProtocolError extends Error {
  override name = "ProtocolError";
}

/** The line to one thing that the browser runs: itself, a page, a worker. */
export interface Session {
  send<Result = unknown>(method: string, params?: Parameters): Promise<Result>;
  /** Sends without waiting. What it was for may be gone by now, and then nobody needs to know. */
  tell(method: string, params?: Parameters): void;
}

interface Answer {
  id: number;
  result?: unknown;
  error?: { message: string };
}

interface Waiting {
  sessionId: string;
  method: string;
  resolve: (result: unknown) => void;
  reject: (error: ProtocolError) => void;
}

/** The browser ends when it gets a longer message, in bytes. */
const longestForBrowser = 100_000_000;

/** Every script that we evaluate is reported back; nobody reads that, so it isn't even parsed. */
const ignored = Buffer.from('{"method":"Debugger.scriptParsed"');

/** Speaks the browser's debugging protocol over a pair of pipes. */
export class Connection {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #handlers = new Map<string, EventHandler>();
  #lastId = 0;
  #closed = false;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    input.on(
      "data",
      createMessageReader((message) => this.#read(message)),
    );
    // The end of the browser's process tells the owner; broken pipes say nothing more.
    input.on("error", () => this.close());
    output.on("error", () => this.close());
  }

  /** Without an id: the session of the browser itself. */
  session(onEvent: EventHandler, sessionId = ""): Session {
    this.#handlers.set(sessionId, onEvent);
    const send = <Result>(method: string, params?: Parameters) =>
      this.#send(sessionId, method, params) as Promise<Result>;
    return {
      send,
      tell: (method, params) => void send(method, params).catch(() => {}),
    };
  }

  /** The session has ended. */
  forget(sessionId: string): void {
    this.#handlers.delete(sessionId);
    this.abandon(sessionId);
  }

  /** Fails what the session was asked so far: the browser won't answer it any more. */
  abandon(sessionId: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new ProtocolError(`${waiting.method}: the page has gone.`));
    }
  }

  /** Every command that still waits for its answer fails. The browser ends when its pipe does. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#output.end();
    for (const { method, reject } of this.#waiting.values()) {
      reject(new ProtocolError(`${method}: the browser has ended.`));
    }
    this.#waiting.clear();
  }

  #send(sessionId: string, method: string, params: Parameters = {}): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#closed) throw new ProtocolError(`${method}: the browser has ended.`);
      const id = ++this.#lastId;
      const message = JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) });
      if (Buffer.byteLength(message) > longestForBrowser) {
        throw new ProtocolError(`${method}: the message is too long.`);
      }
      this.#waiting.set(id, { sessionId, method, resolve, reject });
      this.#output.write(`${message}\0`);
    });
  }

  #read(message: Buffer): void {
    if (message.subarray(0, ignored.length).equals(ignored)) return;
    // No text can hold it. Only the frame of another site sends so much, and gets no answer.
    if (message.length > constants.MAX_STRING_LENGTH) return;
    const record = JSON.parse(message.toString()) as Answer | (ProtocolEvent & Session);
    if ("id" in record) this.#settle(record);
    else {
      const { sessionId = "" } = record as { sessionId?: string };
      this.#handlers.get(sessionId)?.(record);
    }
  }

  #settle({ id, result, error }: Answer): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new ProtocolError(`${waiting.method}: ${error.message}`));
    else waiting?.resolve(result);
  }
}

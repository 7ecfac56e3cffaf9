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
class ProtocolError extends Error {
  override name = "ProtocolError";
}

/** The line to one thing that the browser runs: itself, a page, a worker. */
export interface Session {
  send<Result = unknown>(method: string, params?: Parameters): Promise<Result>;
  /** The same with a parameter `body`, in base64, which is written as it is. */
  sendBody(method: string, params: Parameters, body: Buffer): Promise<unknown>;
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

/** What a page writes to its console is reported, too. */
const consoleCall = Buffer.from('{"method":"Runtime.consoleAPICalled"');
const sessionLength = 32;

/** Speaks the browser's debugging protocol over a pair of pipes. */
export class Connection {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #handlers = new Map<string, EventHandler[]>();
  readonly #quiet = new Set<string>();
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

  get closed(): boolean {
    return this.#closed;
  }

  /** Without an id: the session of the browser itself. Each call adds a handler to the session. */
  session(onEvent: EventHandler, sessionId = ""): Session {
    this.#handlers.set(sessionId, [...(this.#handlers.get(sessionId) ?? []), onEvent]);
    const send = <Result>(method: string, params?: Parameters) =>
      this.#send(sessionId, method, params) as Promise<Result>;
    return {
      send,
      sendBody: (method, params, body) => this.#send(sessionId, method, params, body),
      tell: (method, params) => void send(method, params).catch(() => {}),
    };
  }

  /** Nobody reads what the page of the session writes to its console, so it isn't parsed. */
  ignoreConsole(sessionId: string): void {
    this.#quiet.add(sessionId);
  }

  /** Lets something start that the browser holds for us, and that we have no business with. */
  release(sessionId: string): void {
    this.#send(sessionId, "Runtime.runIfWaitingForDebugger").catch(() => {});
  }

  /** The session has ended. */
  forget(sessionId: string): void {
    this.#handlers.delete(sessionId);
    this.#quiet.delete(sessionId);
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

  #send(
    sessionId: string,
    method: string,
    params: Parameters = {},
    body?: Buffer,
  ): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#closed) throw new ProtocolError(`${method}: the browser has ended.`);
      const id = ++this.#lastId;
      const message = JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) });
      if (Buffer.byteLength(message) + (body?.length ?? 0) > longestForBrowser) {
        throw new ProtocolError(`${method}: the message is too long.`);
      }
      this.#waiting.set(id, { sessionId, method, resolve, reject });
      if (body) this.#writeWithBody(message, body);
      else this.#output.write(`${message}\0`);
    });
  }

  /** The parameters begin with the body, so that nobody has to look for its place. */
  #writeWithBody(message: string, body: Buffer): void {
    const beginning = '"params":{';
    const at = message.indexOf(beginning) + beginning.length;
    this.#output.cork();
    this.#output.write(`${message.slice(0, at)}"body":"`);
    this.#output.write(body);
    this.#output.write(`",${message.slice(at)}\0`);
    this.#output.uncork();
  }

  #read(message: Buffer): void {
    if (message.subarray(0, ignored.length).equals(ignored)) return;
    if (message.subarray(0, consoleCall.length).equals(consoleCall)) {
      // `…,"sessionId":"0123…"}`
      const end = message.length - 2;
      if (this.#quiet.has(message.toString("latin1", end - sessionLength, end))) return;
    }
    // No text can hold it. Only the frame of another site sends so much, and gets no answer.
    if (message.length > constants.MAX_STRING_LENGTH) return;
    const record = JSON.parse(message.toString()) as Answer | (ProtocolEvent & Session);
    if ("id" in record) this.#settle(record);
    else {
      const { sessionId = "" } = record as { sessionId?: string };
      for (const handle of this.#handlers.get(sessionId) ?? []) handle(record);
    }
  }

  #settle({ id, result, error }: Answer): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new ProtocolError(`${waiting.method}: ${error.message}`));
    else waiting?.resolve(result);
  }
}

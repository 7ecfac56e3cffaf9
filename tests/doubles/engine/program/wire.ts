import { writeSync } from "node:fs";
import { Fault, note, noteFault, privateMark, RpcError } from "./record.ts";
import { faultsOf, isObject } from "./strict-schema.ts";

export const longestLine = 67_108_864;

export type Id = string | number;

interface Message {
  id?: Id;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string };
}

const ignore = () => {};

interface Question {
  method: string;
  check: (result: unknown) => void;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

export interface WireHandlers {
  /** The methods that are served. */
  methods: readonly string[];
  onRequest: (method: string, params: Record<string, unknown>, id: Id) => Promise<unknown>;
  onNotification: (method: string, params: Record<string, unknown>) => void;
  /** The other side has closed the line, or has broken its rules. */
  onEnd: (status: number) => void;
}

/** One end of the protocol, over standard input and output. */
export class Wire {
  readonly #handlers: WireHandlers;
  /** All ids that the program has used. None comes twice. */
  readonly #seen = new Set<Id>();
  readonly #questions = new Map<Id, Question>();
  /** Withdrawn ones, whose answer may have been on its way already. */
  readonly #withdrawn = new Set<Id>();
  #pieces: Buffer[] = [];
  #pending = 0;
  #asked = 0;
  #isOver = false;

  constructor(handlers: WireHandlers) {
    this.#handlers = handlers;
  }

  start(): void {
    process.stdin.on("data", (chunk: Buffer) => this.#read(chunk));
    process.stdin.on("end", () => {
      if (this.#pending > 0) this.#refuse(new Fault("The input ends in the middle of a line"));
      else this.#end(0);
    });
    process.stdin.on("error", () => this.#end(0));
  }

  notify(method: string, params: object): void {
    this.send({ jsonrpc: "2.0", method, params });
  }

  /** Asks the program. Every second id is a text, and "5" is another one than 5. */
  ask(
    method: string,
    params: object,
    { signal, check = ignore }: { signal?: AbortSignal; check?: (result: unknown) => void } = {},
  ): Promise<unknown> {
    signal?.throwIfAborted();
    const id = this.#nextId();
    return new Promise((resolve, reject) => {
      this.#questions.set(id, { method, check, resolve, reject });
      signal?.addEventListener("abort", () => {
        if (!this.#questions.delete(id)) return;
        this.#withdrawn.add(id);
        this.notify("$/cancel_request", { requestId: id });
        reject(new RpcError(-32800, "withdrawn"));
      });
      this.send({ jsonrpc: "2.0", id, method, params });
    });
  }

  /** Asks many things in one breath, and waits for none of the answers. */
  askAtOnce(method: string, all: object[]): void {
    const lines = all.map((params) => {
      const id = this.#nextId();
      this.#questions.set(id, { method, check: ignore, resolve: ignore, reject: ignore });
      return `${JSON.stringify({ jsonrpc: "2.0", id, method, params })}\n`;
    });
    this.write(lines.join(""));
  }

  #nextId(): Id {
    this.#asked += 1;
    return this.#asked % 2 === 0 ? String(this.#asked - 1) : this.#asked;
  }

  send(message: object): void {
    note("sent", { message });
    this.write(`${JSON.stringify(message)}\n`);
  }

  /** Waits until the program has taken the bytes: what was written before a crash arrives. */
  write(text: string | Buffer): void {
    const bytes = Buffer.from(text);
    try {
      for (let start = 0; start < bytes.length;) start += writeSync(1, bytes, start);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EPIPE") throw error;
      this.#end(0);
    }
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(10); end !== -1; end = chunk.indexOf(10, start)) {
      this.#pieces.push(chunk.subarray(start, end));
      const line = Buffer.concat(this.#pieces);
      this.#pieces = [];
      this.#pending = 0;
      start = end + 1;
      this.#take(line);
      if (this.#isOver) return;
    }
    this.#pieces.push(chunk.subarray(start));
    this.#pending += chunk.length - start;
    if (this.#pending > longestLine) this.#refuse(new Fault("A line is too long"));
  }

  #take(line: Buffer): void {
    let id: Id | undefined;
    try {
      if (line.length > longestLine) throw new Fault("A line is too long");
      const message = parse(line);
      note("received", { message });
      id = message.method === undefined ? undefined : message.id;
      this.#dispatch(message);
    } catch (error) {
      if (!(error instanceof Fault)) throw error;
      this.#refuse(error, id);
    }
  }

  #dispatch({ id, method, params, ...message }: Message): void {
    if (method === undefined) {
      this.#settle(id!, message);
      return;
    }
    const kind = id === undefined ? "Notification" : "Request";
    if (id !== undefined) {
      if (this.#seen.has(id)) throw new Fault(`The id ${JSON.stringify(id)} comes twice`);
      this.#seen.add(id);
    }
    if (!this.#handlers.methods.includes(method) && method !== "$/cancel_request") {
      throw new Fault(`Nobody serves ${method}`, -32601);
    }
    const [fault] = faultsOf(method, kind, params);
    if (fault) throw new Fault(`${method}: ${fault}`);
    const content = params as Record<string, unknown>;
    if (id !== undefined) void this.#answer(id, method, content);
    else if (method === "$/cancel_request") this.#checkCancelled(content.requestId);
    else this.#handlers.onNotification(method, content);
  }

  #checkCancelled(id: unknown): void {
    if (!this.#seen.has(id as Id)) throw new Fault("A request is cancelled that never came");
  }

  async #answer(id: Id, method: string, params: Record<string, unknown>): Promise<void> {
    try {
      const result = await this.#handlers.onRequest(method, params, id);
      this.send({ jsonrpc: "2.0", id, result });
    } catch (error) {
      if (error instanceof Fault) this.#refuse(error, id);
      else if (error instanceof RpcError) this.sendError(id, error.code, error.message);
      else throw error;
    }
  }

  sendError(id: Id, code: number, message: string): void {
    const error = { code, message, data: { reason: privateMark } };
    this.send({ jsonrpc: "2.0", id, error });
  }

  #settle(id: Id, { result, error }: Message): void {
    const question = this.#questions.get(id);
    if (!question) {
      if (this.#withdrawn.delete(id)) return;
      throw new Fault(`Nobody asked for the answer ${JSON.stringify(id)}`);
    }
    this.#questions.delete(id);
    if (error) {
      question.reject(new RpcError(error.code, "answered with an error"));
      return;
    }
    const [fault] = faultsOf(question.method, "Response", result);
    if (fault) throw new Fault(`Answer to ${question.method}: ${fault}`);
    question.check(result);
    question.resolve(result);
  }

  /** The first mistake is the last: nothing after it could be trusted. */
  #refuse(fault: Fault, id?: Id): void {
    if (this.#isOver) return;
    noteFault(fault);
    if (id !== undefined) this.sendError(id, fault.code, `${privateMark} ${fault.message}`);
    this.#end(1);
  }

  #end(status: number): void {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#handlers.onEnd(status);
  }
}

const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

const members = new Set(["jsonrpc", "id", "method", "params", "result", "error"]);

function parse(line: Buffer): Message {
  let value: unknown;
  try {
    value = JSON.parse(decoder.decode(line));
  } catch {
    throw new Fault("A line is no JSON in UTF-8");
  }
  if (!isObject(value) || value.jsonrpc !== "2.0") throw new Fault("A line is no message");
  const { id, method, error } = value;
  const stranger = Object.keys(value).find((name) => !members.has(name));
  if (stranger) throw new Fault(`A message has the unknown member ${stranger}`);
  if ("id" in value && typeof id !== "string" && !Number.isSafeInteger(id)) {
    throw new Fault("An id is neither a text nor an integer");
  }
  const isCall = typeof method === "string" && !("result" in value) && !("error" in value);
  const isAnswer =
    !("method" in value) &&
    !("params" in value) &&
    "id" in value &&
    "result" in value !== "error" in value;
  if (!isCall && !isAnswer) throw new Fault("A message is neither a call nor an answer");
  if ("error" in value) checkError(error);
  return value;
}

/** The program answers with these codes alone, and never with words of its own making. */
const descriptions: Record<number, string> = {
  [-32600]: "Invalid request",
  [-32601]: "Method not supported",
  [-32602]: "Invalid or unsupported parameters",
  [-32603]: "Agent or client failed to process the request",
  [-32800]: "Request cancelled",
};

function checkError(error: unknown): void {
  if (!isObject(error) || Object.keys(error).toSorted().join() !== "code,message") {
    throw new Fault("An error is not made of code and message");
  }
  if (descriptions[error.code as number] !== error.message) {
    throw new Fault(`The error ${String(error.code)} is not described as it should be`);
  }
}

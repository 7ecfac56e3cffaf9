import { type ChildProcess, spawn } from "node:child_process";
import { faultsOf } from "./program/strict-schema.ts";

export interface Message {
  id?: string | number;
  method?: string;
  params?: Record<string, unknown>;
  result?: Record<string, unknown>;
  error?: { code: number };
}

/** Speaks the wire by hand, a line at a time, and believes nothing that the schema doesn't allow. */
export class PlainClient {
  readonly received: Message[] = [];
  /** What an honest engine would not have written. */
  readonly oddities: string[] = [];
  /** Settles with the exit status. */
  readonly ended: Promise<number | null>;
  /** What to answer when the engine asks. */
  answer: (message: Message) => object | undefined = () => undefined;
  readonly #child: ChildProcess;
  readonly #waiting = new Map<unknown, (message: Message) => void>();
  readonly #methods = new Map<unknown, string>();
  #asked = 0;

  constructor(executable: string, args: string[], cwd: string, env: Record<string, string>) {
    this.#child = spawn(executable, args, {
      cwd,
      env,
      detached: true,
      stdio: ["pipe", "pipe", "ignore"],
    });
    this.#child.stdin!.on("error", () => {});
    let pieces: string[] = [];
    this.#child.stdout!.setEncoding("utf8").on("data", (chunk: string) => {
      const [first = "", ...others] = chunk.split("\n");
      pieces.push(first);
      for (const line of others) {
        this.#read(pieces.join(""));
        pieces = [line];
      }
    });
    this.ended = new Promise((resolve) => {
      this.#child.on("close", (status) => {
        if (pieces.join("")) this.oddities.push(`Half a line: ${pieces.join("")}`);
        resolve(status);
      });
    });
  }

  get pid(): number {
    return this.#child.pid!;
  }

  write(text: string | Buffer): void {
    this.#child.stdin!.write(text);
  }

  send(message: object): void {
    this.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
  }

  /** Gives the whole answer, an error too. */
  request(method: string, params: object): Promise<Message> {
    this.#asked += 1;
    const id = this.#asked;
    this.#methods.set(id, method);
    const answer = new Promise<Message>((resolve) => this.#waiting.set(id, resolve));
    this.send({ id, method, params });
    return answer;
  }

  /** The updates of one kind so far. */
  updates(kind: string): Record<string, unknown>[] {
    return this.received
      .map(({ params }) => params?.update as Record<string, unknown> | undefined)
      .filter((update) => update?.sessionUpdate === kind) as Record<string, unknown>[];
  }

  /** Closes the line, as the program does at the end of a turn. */
  end(): Promise<number | null> {
    this.#child.stdin!.end();
    return this.ended;
  }

  #read(line: string): void {
    try {
      const message = JSON.parse(line) as Message;
      this.received.push(message);
      this.#take(message);
    } catch (error) {
      this.oddities.push(`${String(error)}: ${line.slice(0, 200)}`);
    }
  }

  #take(message: Message): void {
    const { id, method, params, result, error } = message;
    if (method) check(method, id === undefined ? "Notification" : "Request", params);
    if (method && id !== undefined) {
      const given = this.answer(message);
      if (given) this.send({ id, ...given });
    } else if (!method) {
      const asked = this.#methods.get(id);
      // The counts are newer than the schema.
      const { usage: _usage, ...rest } = result ?? {};
      if (asked && !error) check(asked, "Response", rest);
      this.#waiting.get(id)?.(message);
    }
  }
}

function check(
  method: string,
  kind: "Request" | "Response" | "Notification",
  value: unknown,
): void {
  if (method.startsWith("$/")) return;
  const [fault] = faultsOf(method, kind, value);
  if (fault) throw new Error(`The double breaks its own rules. ${method}: ${fault}`);
}

import { generateKeyPairSync, sign } from "node:crypto";
import { request } from "node:https";
import type { Readable } from "node:stream";
import { WebSocket } from "ws";
import type { WorkspaceService } from "./workspace-service.ts";

const selection = {
  agent: "zundra",
  model: "gemini-4-hydrogen",
  effort: "high",
  permission: "edit",
};

/** A new chat, as a client writes it. */
export const summary = (id: string): object => ({
  ...selection,
  id,
  title: "New chat",
  status: "idle",
  turnCount: 0,
  archived: false,
  pinned: false,
  unread: false,
  createdAt: "2020-01-01T00:00:00.000Z",
  updatedAt: "2030-01-01T00:00:00.000Z",
  scope: "scratch",
  workspaceId: "ws_1",
});

/** What a client sends with a message. */
export const message = (text: string, attachmentIds: string[] = []) => ({
  clientMessageId: crypto.randomUUID() as string,
  text,
  attachmentIds,
  selection,
});

export interface Answer {
  status: number;
  // What the service says is what the test is about.
  // oxlint-disable-next-line typescript/no-explicit-any
  data: any;
}

/** Speaks to the service by hand, as no client of the program does. */
export class PlainClient {
  readonly #service: WorkspaceService;
  readonly #token: string;

  constructor(service: WorkspaceService, token: string) {
    this.#service = service;
    this.#token = token;
  }

  /** `line` is "GET /v1/sessions". */
  async ask(line: string, body?: unknown, headers: Record<string, string> = {}): Promise<Answer> {
    const [method = "", path = ""] = line.split(" ");
    const answer = await fetch(this.#service.url + path, {
      method,
      headers: {
        Authorization: `Bearer ${this.#token}`,
        ...(body !== undefined && { "Content-Type": "application/json" }),
        ...headers,
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    const text = await answer.text();
    return { status: answer.status, data: text ? JSON.parse(text) : undefined };
  }

  /** A socket that has said its ticket, a given one, or none. */
  async open(kind: "stream" | "bridge", given?: string | null): Promise<PlainSocket> {
    const { data } = await this.ask("POST /v1/workspace/socket-ticket");
    const ticket = given === undefined ? data.ticket : given;
    const socket = new PlainSocket(`${this.#service.url}/v1/workspace/${kind}`);
    await socket.opened;
    if (ticket !== null) socket.send({ type: "session.authenticate", ticket });
    return socket;
  }

  /** Sends to a signed address, or reads from it. */
  async blob(
    method: "GET" | "PUT",
    url: string,
    headers: Record<string, string> = {},
    bytes?: Buffer,
  ): Promise<{ status: number; bytes: Buffer }> {
    const { port, certificate } = this.#service.blobs;
    return new Promise((resolve, reject) => {
      const asked = request(url, { method, headers, port, lookup, ca: certificate }, (answer) => {
        (answer as Readable)
          .toArray()
          .then(
            (parts) => resolve({ status: answer.statusCode!, bytes: Buffer.concat(parts) }),
            reject,
          );
      });
      asked.on("error", reject).end(bytes);
    });
  }
}

/** No resolver knows the names of the blob store. */
const lookup = (_host: string, _options: object, found: Function): void =>
  found(null, [{ address: "127.0.0.1", family: 4 }]);

interface Message {
  type: string;
  // oxlint-disable-next-line typescript/no-explicit-any
  [more: string]: any;
}

export class PlainSocket {
  readonly opened: Promise<void>;
  readonly closed: Promise<number>;
  /** Everything that came, in its order. */
  readonly messages: Message[] = [];
  readonly #socket: WebSocket;
  #read = 0;
  #came = () => {};

  constructor(url: string) {
    this.#socket = new WebSocket(url.replace("http", "ws"));
    this.opened = new Promise((resolve, reject) => {
      this.#socket.once("open", resolve).once("error", reject);
    });
    this.closed = new Promise((resolve) => void this.#socket.once("close", resolve));
    this.#socket.on("message", (data: Buffer) => {
      this.messages.push(JSON.parse(data.toString()) as Message);
      this.#came();
    });
  }

  send(message: object): void {
    this.#socket.send(JSON.stringify(message));
  }

  /** The next message of a type; those before it are passed over. */
  async next(type: string): Promise<Message> {
    for (;;) {
      while (this.#read < this.messages.length) {
        const message = this.messages[this.#read]!;
        this.#read += 1;
        if (message.type === type) return message;
      }
      await new Promise<void>((resolve) => {
        this.#came = resolve;
      });
    }
  }

  close(): void {
    this.#socket.close();
  }
}

/** A desktop with one folder, which answers what it is asked. */
export class PlainBridge {
  readonly deviceId = crypto.randomUUID();
  readonly workspaceId = `ws_${crypto.randomUUID()}`;
  readonly #client: PlainClient;
  readonly #keys = generateKeyPairSync("ed25519");
  socket!: PlainSocket;
  leaseId = "";

  constructor(client: PlainClient) {
    this.#client = client;
  }

  get #about() {
    return {
      deviceId: this.deviceId,
      clientKind: "desktop",
      deviceName: "Desk",
      platform: "macos",
    };
  }

  provision(changes: object = {}): Promise<Answer> {
    const publicKey = this.#keys.publicKey.export({ type: "spki", format: "der" });
    return this.#client.ask("POST /v1/workspaces", {
      ...this.#about,
      id: this.workspaceId,
      syncPolicy: "local",
      publicKey: publicKey.toString("base64"),
      cwd: "/home/ada/work",
      ...changes,
    });
  }

  registration(uid: string, nonce: string, changes: object = {}): object {
    const { deviceId, workspaceId } = this;
    const signed = JSON.stringify([2, uid, deviceId, workspaceId, "local", nonce]);
    const signature = sign(null, Buffer.from(signed), this.#keys.privateKey).toString("base64");
    return {
      ...this.#about,
      type: "bridge.register",
      workspaceId,
      bridgeApiVersion: 2,
      syncPolicy: "local",
      capabilities: ["fs-bridge", "git", "local-preview", "attachment-transfer-v1"],
      mounts: [{ workspaceId, syncPolicy: "local", cwd: "/home/ada/work" }],
      signature,
      ...changes,
    };
  }

  async connect(uid: string): Promise<void> {
    await this.provision();
    this.socket = await this.#client.open("bridge");
    const { nonce } = await this.socket.next("bridge.challenge");
    this.socket.send(this.registration(uid, nonce));
    ({ leaseId: this.leaseId } = await this.socket.next("bridge.registered"));
  }

  /** Answers the next request with what `result` makes of it. */
  async answer(result: (request: Message) => object): Promise<void> {
    const request = await this.socket.next("bridge.request");
    const { type: _, method: __, params: ___, ...place } = request;
    this.socket.send({ type: "bridge.result", ...place, ...result(request) });
  }
}

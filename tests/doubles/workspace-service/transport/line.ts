import { WebSocket } from "ws";
import type { Heard } from "./http-door.ts";
import type { Luck } from "./luck.ts";
import type { ServiceTime } from "./service-time.ts";
import { WrongRequest } from "./refusal.ts";

export interface LineOptions {
  luck: Luck;
  time: ServiceTime;
  record: (heard: Heard) => void;
  complain: (text: string) => void;
}

/** One socket, with whatever goes wrong on it. */
export class Line {
  /** Whose it is, once that is known. */
  uid = "";
  readonly #socket: WebSocket;
  readonly #options: LineOptions;
  #isSilent = false;
  #heldBack: { type: string; text: string } | undefined;
  #closed: (code: number, reason: string) => void = () => {};

  constructor(socket: WebSocket, options: LineOptions) {
    this.#socket = socket;
    this.#options = options;
    socket.on("ping", (data) => {
      if (!this.#isSilent) socket.pong(data);
    });
    socket.on("error", (error: NodeJS.ErrnoException) => {
      // Too long, or no frame at all. Other errors are bad luck.
      if (error.code?.startsWith("WS_ERR")) options.complain(`A socket: ${error.message}`);
      socket.terminate();
    });
  }

  /** A message that `read` can't take is a mistake of whoever sent it, and ends the line. */
  onMessage(read: (message: unknown) => void): void {
    this.#socket.on("message", (data: Buffer, isBinary) => {
      // What is still under way after the end belongs to nobody.
      if (this.#isSilent || this.#socket.readyState !== WebSocket.OPEN) return;
      try {
        if (isBinary) throw new WrongRequest("messages are text");
        const message = JSON.parse(data.toString()) as { type: string };
        read(message);
        this.#options.record({ place: message.type, path: "", uid: this.uid, body: message });
      } catch (error) {
        this.#options.complain(`${data.toString().slice(0, 200)}: ${String(error)}`);
        this.close(1008, "invalid");
      }
    });
  }

  onClose(callback: (code: number, reason: string) => void): void {
    this.#closed = callback;
    this.#socket.on("close", (code, reason) => this.#closed(code, reason.toString()));
  }

  send(message: { readonly type: string; readonly [more: string]: unknown }): void {
    // Nobody hears it, so no other bad luck is used up on it.
    if (this.#isSilent) return;
    const { luck, time } = this.#options;
    const struck = luck.draw("frame", message.type);
    const text = luck.tell(message.type, JSON.stringify(message), this.uid);
    switch (struck?.name) {
      case "closes":
        this.close(Number(struck.value ?? 1011));
        break;
      case "silent":
        this.#isSilent = true;
        // Of itself it would answer a goodbye.
        this.#socket.close = () => {};
        break;
      case "missing":
        break;
      case "swapped":
        if (this.#heldBack) this.#sendAll(message.type, text);
        else this.#heldBack = { type: message.type, text };
        break;
      case "slow":
        time.after(Number(struck.value ?? 60_000), () => this.sendText(text));
        break;
      case "twice":
        this.#sendAll(message.type, text, text);
        break;
      default:
        this.#sendAll(message.type, text);
    }
  }

  /** What was held back comes after the next message of its type. */
  #sendAll(type: string, ...texts: string[]): void {
    for (const text of texts) this.sendText(text);
    if (this.#heldBack?.type !== type) return;
    this.sendText(this.#heldBack.text);
    this.#heldBack = undefined;
  }

  /** As it stands, also what no honest service would say. */
  sendText(text: string): void {
    if (!this.#isSilent) this.#socket.send(text);
  }

  close(code = 1000, reason = ""): void {
    if (!this.#isSilent) {
      this.#socket.close(code, reason);
      return;
    }
    // The service has given up, and nobody hears of it.
    this.#closed(1006, reason);
    this.#closed = () => {};
  }

  /** Without a word, as when a cable is pulled. */
  cut(): void {
    this.#socket.terminate();
  }
}

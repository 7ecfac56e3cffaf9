import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import { Line, type LineOptions } from "./line.ts";

/** Whoever isn't a page names no origin. */
const pages = "https://app.zundra.invalid";

/** Opens the sockets: each address has its own way to serve them. */
export class SocketDoor {
  readonly #serve: Readonly<Record<string, (line: Line) => void>>;
  readonly #options: LineOptions;
  readonly #acceptor = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    // A line that has fallen silent answers no ping either.
    autoPong: false,
    maxPayload: 16 * 1024 * 1024,
  });

  constructor(serve: Readonly<Record<string, (line: Line) => void>>, options: LineOptions) {
    this.#serve = serve;
    this.#options = options;
  }

  /** For a server's "upgrade". */
  open(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { url = "", headers } = request;
    const { luck, complain } = this.#options;
    const serve = this.#serve[url];
    const isForeign = headers.origin !== undefined && headers.origin !== pages;
    if (!serve || isForeign) complain(`Nobody may open ${url} from ${headers.origin}.`);
    if (!serve || isForeign || luck.draw("request", `GET ${url}`)) {
      socket.destroy();
      return;
    }
    this.#acceptor.handleUpgrade(request, socket, head, (opened) =>
      serve(new Line(opened, this.#options)),
    );
  }

  /** Ends all of them, without a word. */
  cut(): void {
    for (const socket of this.#acceptor.clients) socket.terminate();
  }
}

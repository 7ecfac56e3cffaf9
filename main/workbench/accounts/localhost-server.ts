import { createServer, type RequestListener, type Server } from "node:http";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";

/**
 * Answers at `http://localhost` on a port that the system chooses. The name has two addresses, and
 * browsers try the second one first: left free, another program of this computer could answer there.
 */
export class LocalhostServer {
  readonly #ipv4: Server;
  readonly #ipv6: Server;

  constructor(serve: RequestListener) {
    this.#ipv4 = createServer(serve);
    this.#ipv6 = createServer(serve);
  }

  /** Gives the port. */
  async open(): Promise<number> {
    const port = await listenOnLoopback(this.#ipv4);
    try {
      await listenOnLoopback(this.#ipv6, { port, address: "::1" });
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      const hasNoIpv6 = code === "EADDRNOTAVAIL" || code === "EAFNOSUPPORT";
      if (!hasNoIpv6) {
        await this.close();
        throw error;
      }
    }
    return port;
  }

  async close(): Promise<void> {
    await Promise.all([closeServer(this.#ipv4), closeServer(this.#ipv6)]);
  }
}

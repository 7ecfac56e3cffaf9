import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";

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
    await listen(this.#ipv4, "127.0.0.1", 0);
    const { port } = this.#ipv4.address() as AddressInfo;
    try {
      await listen(this.#ipv6, "::1", port);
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
    await Promise.all([end(this.#ipv4), end(this.#ipv6)]);
  }
}

function listen(server: Server, address: string, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject).listen(port, address, resolve);
  });
}

async function end(server: Server): Promise<void> {
  const closed = new Promise((resolve) => server.close(resolve));
  server.closeAllConnections();
  await closed;
}

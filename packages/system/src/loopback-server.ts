import type { Server } from "node:http";
import type { AddressInfo } from "node:net";

export interface LoopbackPlace {
  /** The system chooses one where none is given. */
  port?: number;
  address?: "127.0.0.1" | "::1";
}

/** Lets this computer alone reach the server; gives the port. */
export function listenOnLoopback(server: Server, place: LoopbackPlace = {}): Promise<number> {
  const { port = 0, address = "127.0.0.1" } = place;
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, address, () => {
      server.off("error", reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}

/** Ends the server with all its connections. Never fails, also when it is closed already. */
export function closeServer(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}

import type { Server } from "node:http";
import type { AddressInfo } from "node:net";

/** Gives the port that the system has chosen, unless one is asked for. */
export function listen(server: Server, port = 0): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => {
      server.off("error", reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}

/** Never fails, also when the server is closed already. */
export function close(server: Server | undefined): Promise<void> {
  return new Promise((resolve) => {
    if (!server) return resolve();
    server.close(() => resolve());
    return server.closeAllConnections();
  });
}

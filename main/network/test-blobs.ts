import { connect } from "node:tls";
import { testSettings } from "@zundra/protocol/settings";
import { createFetchAgent } from "@zundra/shell/system/fetch-agent";
import type { TestAddresses } from "../start-up/environment.ts";
import type { Fetch } from "./system-fetch.ts";

/**
 * Reaches the double of the blob store, whose name no resolver knows and whose certificate nobody trusts. For programs
 * under test alone.
 */
export function fetchWithTestBlobs(
  next: Fetch,
  { port, certificate: ca }: NonNullable<TestAddresses["blobs"]>,
): Fetch {
  const direct = globalThis.fetch;
  const dispatcher = createFetchAgent(({ hostname: servername }, connected) => {
    const socket = connect({ host: "127.0.0.1", port, servername, ca });
    socket.once("secureConnect", () => connected(null, socket));
    socket.once("error", (error) => connected(error, null));
  });
  return (input, init) => {
    const address = new URL(input instanceof Request ? input.url : input);
    const isBlob = address.hostname.endsWith(testSettings.cloud.blobHostSuffix);
    return isBlob ? direct(input, { ...init, dispatcher } as RequestInit) : next(input, init);
  };
}

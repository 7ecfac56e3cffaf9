import { ensureLongTimeoutFetchDispatcher } from "@zundra/gateway/long-requests";
import type { EntitlementSummary } from "@zundra/protocol/entitlements";
import { closeServer, listenOnLoopback } from "@zundra/system/loopback-server";
import {
  type CloudServerOptions,
  createZundraCloudServer,
} from "../../services/workspace/cloud-server.ts";
import type { RunningService } from "../shut-down/shutdown-services.ts";
import type { DesktopIdentity } from "../workbench/accounts/desktop-identity.ts";
import type { CloudOrigins } from "./cloud-origins.ts";

export interface LocalCloudOptions {
  /** Pays for whoever is signed in. */
  serverKey: string;
  geminiOrigin: string;
  identity: Pick<
    DesktopIdentity,
    "verifyToken" | "hasActiveSession" | "getIdToken" | "requireSignedIn" | "setEntitlements"
  >;
  entitlements: CloudServerOptions["entitlements"];
  cloud: CloudOrigins;
}

/**
 * Stands in for the cloud workspace service where the environment has brought a key that pays: agents
 * then get a token of the account, and only this program knows the key.
 */
export function localCloud(
  options: LocalCloudOptions,
): RunningService & { start: () => Promise<void> } {
  const { serverKey, geminiOrigin, identity, entitlements, cloud } = options;
  const server = createZundraCloudServer({
    readKey: () => serverKey,
    verifyIdToken: (token) => verifyIdToken(token, identity),
    entitlements,
    entitlementsUpdated: (summary: EntitlementSummary) => identity.setEntitlements(summary),
    geminiOrigin,
    fetchImpl: (input, init) => fetch(input, init),
  });
  const start = async () => {
    await ensureLongTimeoutFetchDispatcher();
    cloud.local = `http://127.0.0.1:${await listenOnLoopback(server)}`;
  };
  const stop = () => {
    cloud.local = undefined;
    return closeServer(server);
  };
  return { start, stop, resume: start };
}

/** A token that has expired in an agent's hands still names its account as long as that is signed in. */
async function verifyIdToken(
  token: string,
  identity: LocalCloudOptions["identity"],
): Promise<{ uid: string }> {
  try {
    return (await identity.verifyToken(token)).user;
  } catch (error) {
    if (!identity.hasActiveSession || token !== identity.getIdToken()) throw error;
    await identity.requireSignedIn();
    const renewed = identity.getIdToken();
    if (!renewed) throw error;
    return (await identity.verifyToken(renewed)).user;
  }
}
